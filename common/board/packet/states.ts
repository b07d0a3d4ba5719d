/** The States of a packet, and who may change which into which. */

export const VALID_STATES = [
  "PROPOSED",
  "READY",
  "IN_PROGRESS",
  "REVIEW_READY",
  "RETURNED",
  "RETURNED_UNREVIEWED",
  "AUDITED_PARTIAL",
  "AUDITED",
  "AUDITED_MERGEABLE",
  "MERGED",
  "BLOCKED",
  "DEFERRED",
  "DONE",
  "CLOSED",
] as const;

export type PacketState = (typeof VALID_STATES)[number];
/** `UNKNOWN` means that the State line is missing or not recognised. It is never written. */
export type StateRead = PacketState | "UNKNOWN";

/**
 * People write States in many ways. The first pattern found anywhere in the value decides, so the
 * order matters: `audited` occurs in three of them.
 */
const STATE_PATTERNS: readonly (readonly [pattern: RegExp, state: PacketState])[] = [
  [/\baudited\s*[/&,]\s*mergeable\b/i, "AUDITED_MERGEABLE"],
  [/\baudited[_ -]?mergeable\b/i, "AUDITED_MERGEABLE"],
  [/\baudited[_ -]?partial\b/i, "AUDITED_PARTIAL"],
  [/\bpartial[_ -]?audit\b/i, "AUDITED_PARTIAL"],
  [/\breturned[_ -]?unreviewed\b/i, "RETURNED_UNREVIEWED"],
  [/\bunreviewed\b/i, "RETURNED_UNREVIEWED"],
  [/\breturn(?:ed)?\b/i, "RETURNED"],
  [/\bmergeable\b/i, "AUDITED_MERGEABLE"],
  [/\baudited\b/i, "AUDITED"],
  [/\breview[_ -]?ready\b/i, "REVIEW_READY"],
  [/\bin[_ -]?progress\b/i, "IN_PROGRESS"],
  [/\bmerged\b/i, "MERGED"],
  [/\bclosed\b/i, "CLOSED"],
  [/\bblocked\b/i, "BLOCKED"],
  [/\bdeferred\b/i, "DEFERRED"],
  [/\b(?:shipped|done)\b/i, "DONE"],
  [/\bproposed\b/i, "PROPOSED"],
  [/\bready\b/i, "READY"],
];

export function normalizeStateForRead(value: string | null | undefined): StateRead {
  if (!value) return "UNKNOWN";
  return STATE_PATTERNS.find(([pattern]) => pattern.test(value))?.[1] ?? "UNKNOWN";
}

const OPERATOR_VERBS = [
  "claim",
  "start",
  "block",
  "unblock",
  "escalate",
  "submit_review",
  "request_changes",
  "accept",
  "defer",
  "close",
] as const;

type TransitionVerb = (typeof OPERATOR_VERBS)[number];

/**
 * The operator parks a task. It isn't in the map below, because it leads from every State to
 * `DEFERRED`.
 */
export const PARK_VERB = "operator_parked";

/** A task that was parked or blocked goes on where it stood, in one of these States. */
export const RESUMED_STATES: readonly PacketState[] = [
  "READY",
  "IN_PROGRESS",
  "RETURNED_UNREVIEWED",
  "AUDITED",
];

/** The States to which each verb of the operator can lead, by current State. */
export const TRANSITION_MAP: Readonly<
  Record<StateRead, Readonly<Partial<Record<TransitionVerb, PacketState | readonly PacketState[]>>>>
> = {
  PROPOSED: { claim: "READY", start: "IN_PROGRESS", block: "BLOCKED", escalate: "PROPOSED" },
  READY: { start: "IN_PROGRESS", block: "BLOCKED", escalate: "READY" },
  IN_PROGRESS: { submit_review: "REVIEW_READY", block: "BLOCKED", escalate: "IN_PROGRESS" },
  REVIEW_READY: {
    request_changes: "IN_PROGRESS",
    accept: "AUDITED",
    block: "BLOCKED",
    escalate: "REVIEW_READY",
  },
  RETURNED: {
    request_changes: "IN_PROGRESS",
    accept: "AUDITED",
    block: "BLOCKED",
    defer: "DEFERRED",
    close: "CLOSED",
    escalate: "RETURNED",
  },
  RETURNED_UNREVIEWED: {
    request_changes: "IN_PROGRESS",
    accept: "AUDITED",
    defer: "DEFERRED",
    close: "CLOSED",
    block: "BLOCKED",
    escalate: "RETURNED_UNREVIEWED",
  },
  AUDITED_PARTIAL: {
    request_changes: "IN_PROGRESS",
    accept: "AUDITED",
    defer: "DEFERRED",
    close: "CLOSED",
    escalate: "AUDITED_PARTIAL",
  },
  AUDITED: {
    request_changes: "IN_PROGRESS",
    defer: "DEFERRED",
    close: "CLOSED",
    escalate: "AUDITED",
  },
  AUDITED_MERGEABLE: { close: "CLOSED", escalate: "AUDITED_MERGEABLE" },
  MERGED: { close: "CLOSED" },
  BLOCKED: { unblock: RESUMED_STATES, escalate: "BLOCKED" },
  DEFERRED: { claim: RESUMED_STATES, start: "IN_PROGRESS", close: "CLOSED" },
  DONE: { close: "CLOSED" },
  CLOSED: {},
  UNKNOWN: {},
};

export function isTransitionVerb(verb: string): verb is TransitionVerb {
  return OPERATOR_VERBS.some((known) => known === verb);
}

/** Verbs are compared exactly: `Accept` isn't `accept`. */
export function isAllowedTransition(from: StateRead, verb: string, to: PacketState): boolean {
  if (verb === PARK_VERB) return to === "DEFERRED" && from !== "DEFERRED";
  return isTransitionVerb(verb) && [TRANSITION_MAP[from][verb]].flat().includes(to);
}

/** The operator can do these only when the packet refers to some evidence of the work. */
export const EVIDENCE_REQUIRED_ACTIONS: ReadonlySet<string> = new Set(["accept", "close"]);

/** The only States that an agent's return can set. Any other claim is written as unreviewed. */
export const ARRIVAL_GRADE_STATES: ReadonlySet<StateRead> = new Set<StateRead>([
  "RETURNED",
  "RETURNED_UNREVIEWED",
  "AUDITED_PARTIAL",
  "BLOCKED",
  "DEFERRED",
  "IN_PROGRESS",
  "REVIEW_READY",
]);

/** States in which a return waits for the operator. */
export const RETURN_ON_TABLE_STATES: ReadonlySet<StateRead> = new Set<StateRead>([
  "REVIEW_READY",
  "RETURNED",
  "RETURNED_UNREVIEWED",
  "AUDITED_PARTIAL",
]);

/** States of work that the operator accepted, or that was completed without him. */
export const acceptedStates: ReadonlySet<StateRead> = new Set<StateRead>([
  "AUDITED",
  "AUDITED_MERGEABLE",
  "MERGED",
  "DONE",
]);

/**
 * Replaces an accepted State when the record shows no acceptance. Such a State is only an agent's
 * claim.
 */
export const UNPROVEN_ACCEPT_STATE = "RETURNED_UNREVIEWED" satisfies PacketState;

/** States in which nobody has begun the task yet. */
export const preDispatchStates: ReadonlySet<StateRead> = new Set<StateRead>([
  "PROPOSED",
  "READY",
  "UNKNOWN",
]);

/** Whether the operator put the task aside, for now or for good. */
export function isParkedState(state: StateRead): boolean {
  return state === "DEFERRED" || state === "CLOSED";
}

/** Whether the task goes on where it stood once the operator takes it up again. */
export function isPausedState(state: StateRead | undefined): boolean {
  return state === "DEFERRED" || state === "BLOCKED";
}

/** Whether nobody has anything to do on the task, unless the operator reopens it. */
export function isSettledState(state: StateRead): boolean {
  return state === "DONE" || isParkedState(state);
}

/**
 * The States that an agent's return may change. `UNKNOWN` isn't one of them, since an unreadable
 * State may be an approval.
 */
const ARRIVAL_ADVANCEABLE_STATES: ReadonlySet<StateRead> = new Set<StateRead>([
  "PROPOSED",
  "READY",
  "IN_PROGRESS",
  ...RETURN_ON_TABLE_STATES,
]);

/** The States that a return pasted by the operator may change. */
const OPERATOR_PASTE_ADVANCEABLE_STATES: ReadonlySet<StateRead> = new Set<StateRead>([
  ...ARRIVAL_ADVANCEABLE_STATES,
  "BLOCKED",
  "DEFERRED",
]);

export interface ArrivalOptions {
  /** The operator pasted the return. By default an agent left it on the board. */
  operatorPaste?: boolean;
}

/**
 * The State to write when a return arrives, or undefined to leave it. A return never approves work,
 * and never changes what the operator has approved.
 */
export function arrivalPacketState(
  current: string | null | undefined,
  claimed: string | null | undefined,
  { operatorPaste = false }: ArrivalOptions = {},
): PacketState | undefined {
  const from = normalizeStateForRead(current);
  const claim = normalizeStateForRead(claimed);
  const advanceable = operatorPaste
    ? OPERATOR_PASTE_ADVANCEABLE_STATES
    : ARRIVAL_ADVANCEABLE_STATES;
  if (claim === "UNKNOWN" || !advanceable.has(from)) return undefined;
  const target = ARRIVAL_GRADE_STATES.has(claim) ? claim : "RETURNED_UNREVIEWED";
  if (target === from) return undefined;
  // A progress note that arrives after the return doesn't undo it.
  if (target === "IN_PROGRESS" && RETURN_ON_TABLE_STATES.has(from)) return undefined;
  return target;
}
