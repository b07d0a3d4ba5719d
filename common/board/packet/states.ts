/** What a packet's `State:` line can say, and who may change it to what. */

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
/** `UNKNOWN`: no State line, or one that no rule reads. It is never written. */
export type StateRead = PacketState | "UNKNOWN";

/**
 * People write States in many ways. The first pattern that occurs anywhere in the value decides,
 * so the order matters: `audited` stands in three of them.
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

/** The operator's park. It stands beside the map: it leads from every State to `DEFERRED`. */
export const PARK_VERB = "operator_parked";

/** Where each verb of the operator leads from each State. */
export const TRANSITION_MAP: Readonly<
  Record<StateRead, Readonly<Partial<Record<TransitionVerb, PacketState>>>>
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
  BLOCKED: { unblock: "READY", escalate: "BLOCKED" },
  DEFERRED: { claim: "READY", start: "IN_PROGRESS", close: "CLOSED" },
  DONE: { close: "CLOSED" },
  CLOSED: {},
  UNKNOWN: {},
};

export function isTransitionVerb(verb: string): verb is TransitionVerb {
  return OPERATOR_VERBS.some((known) => known === verb);
}

/** Verbs compare exactly: `Accept` isn't `accept`. */
export function isAllowedTransition(from: StateRead, verb: string, to: PacketState): boolean {
  if (verb === PARK_VERB) return to === "DEFERRED" && from !== "DEFERRED";
  return isTransitionVerb(verb) && TRANSITION_MAP[from][verb] === to;
}

/** The operator can't take these without anything to show for the work. */
export const EVIDENCE_REQUIRED_ACTIONS: ReadonlySet<string> = new Set(["accept", "close"]);

/** The only States that an agent's return may write; every other claim lands as unreviewed. */
export const ARRIVAL_GRADE_STATES: ReadonlySet<StateRead> = new Set<StateRead>([
  "RETURNED",
  "RETURNED_UNREVIEWED",
  "AUDITED_PARTIAL",
  "BLOCKED",
  "DEFERRED",
  "IN_PROGRESS",
  "REVIEW_READY",
]);

/** A return is waiting for the operator. */
export const RETURN_ON_TABLE_STATES: ReadonlySet<StateRead> = new Set<StateRead>([
  "REVIEW_READY",
  "RETURNED",
  "RETURNED_UNREVIEWED",
  "AUDITED_PARTIAL",
]);

/** Work that the operator has taken, or that was finished without him. */
export const acceptedStates: ReadonlySet<StateRead> = new Set<StateRead>([
  "AUDITED",
  "AUDITED_MERGEABLE",
  "MERGED",
  "DONE",
]);

/**
 * What such a State counts as when the board's record shows no accept: the claim of an agent, like
 * any other that no return may write.
 */
export const UNPROVEN_ACCEPT_STATE = "RETURNED_UNREVIEWED" satisfies PacketState;

/** Nobody has started on the task, as far as its packet says. */
export const preDispatchStates: ReadonlySet<StateRead> = new Set<StateRead>([
  "PROPOSED",
  "READY",
  "UNKNOWN",
]);

const SETTLED_STATES: ReadonlySet<StateRead> = new Set<StateRead>(["DONE", "CLOSED", "DEFERRED"]);

/** Nothing is expected of anybody, unless the operator takes the task up again. */
export function isSettledState(state: StateRead): boolean {
  return SETTLED_STATES.has(state);
}

/**
 * The States that an agent's return may move. Never `UNKNOWN`: a State that can't be read may be
 * an approval.
 */
export const ARRIVAL_ADVANCEABLE_STATES: ReadonlySet<StateRead> = new Set<StateRead>([
  "PROPOSED",
  "READY",
  "IN_PROGRESS",
  ...RETURN_ON_TABLE_STATES,
]);

/** The States that the operator's own paste of a return may move. */
export const OPERATOR_PASTE_ADVANCEABLE_STATES: ReadonlySet<StateRead> = new Set<StateRead>([
  ...ARRIVAL_ADVANCEABLE_STATES,
  "BLOCKED",
  "DEFERRED",
]);

export interface ArrivalOptions {
  /** The operator pasted the return. Default: an agent left it on the board. */
  operatorPaste?: boolean;
}

/**
 * The State that a return writes on its packet, if any. A return is a fact, not a verb of the
 * operator: it never approves, and never moves what the operator has approved.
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
  // A progress note that comes after a return.
  if (target === "IN_PROGRESS" && RETURN_ON_TABLE_STATES.has(from)) return undefined;
  return target;
}
