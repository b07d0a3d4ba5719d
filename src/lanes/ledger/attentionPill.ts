/*
 * Turns what is known about a task and its observed run into a ledger state and a labelled pill.
 * Both results start from the same standing reasons, which outrank anything observed. After that
 * they differ: the ledger state looks at the attention value, then the packet's State, then the
 * run, while the pill tries the run first and falls back to the State.
 */
import type { StateRead } from "../../../common/board/packet/states.js";
import type {
  AttentionPill,
  LaneAttention,
  LaneObservation,
  LedgerState,
  ObservedRun,
} from "./ledgerRow.js";
import {
  AWAITING_DISPATCH_STATES,
  REVIEW_WAITING_STATES,
  SEALED_STATES,
  type TaskFacts,
} from "./taskFacts.js";

/** Reasons that require the operator, whatever the run is doing. */
type Standing = "integrity" | "needs" | "held" | "blocked";

/**
 * The order is the priority. A task that is both held and BLOCKED gives "held", and failed
 * integrity hides the other three reasons.
 */
function standingOf({ packet, integrity, heldLanes, needsOperator }: TaskFacts): Standing | null {
  if (integrity !== "verified") return "integrity";
  if (needsOperator) return "needs";
  if (heldLanes.length > 0) return "held";
  return packet.state === "BLOCKED" ? "blocked" : null;
}

/**
 * The element type includes null so that an observation without attention can be looked up
 * directly. Null isn't a member, so it never matches.
 */
const OPERATORS_ATTENTION: ReadonlySet<LaneAttention | null> = new Set<LaneAttention | null>([
  "died-silently",
  "never-ignited",
  "run-unknown",
  "agent-quiet",
  "state-conflict",
]);

export function ledgerState(facts: TaskFacts, { attention, alive }: LaneObservation): LedgerState {
  const standing = standingOf(facts);
  if (standing) return standing;
  if (OPERATORS_ATTENTION.has(attention)) return "needs";
  const { state } = facts.packet;
  if (REVIEW_WAITING_STATES.has(state)) return "review";
  if (AWAITING_DISPATCH_STATES.has(state)) return "dispatch";
  if (SEALED_STATES.has(state) || state === "DEFERRED") return "parked";
  // Applies to null as well as undefined. The pill does tell these two apart.
  if (!facts.run) return "unobserved";
  return alive ? "running" : "needs";
}

function pill(
  bucket: AttentionPill["bucket"],
  label: string,
  pillClass: AttentionPill["pillClass"] = "",
): AttentionPill {
  return { bucket, label, pillClass };
}

const STANDING_PILLS: Readonly<Record<Standing, AttentionPill>> = {
  integrity: pill("integrity", "Fail closed", "integrity"),
  needs: pill("needs", "Needs operator", "gate"),
  held: pill("needs", "Held", "hold"),
  blocked: pill("blocked", "Blocked", "blk"),
};

export function attentionPill(facts: TaskFacts, observation: LaneObservation): AttentionPill {
  const standing = standingOf(facts);
  if (standing) return STANDING_PILLS[standing];
  const { state } = facts.packet;
  return observedPill(state, facts.run, observation) ?? statePill(state);
}

/** The pill that the run calls for, if it differs from the one for the State. */
function observedPill(
  state: StateRead,
  run: ObservedRun,
  { attention, alive, agentReportDecides }: LaneObservation,
): AttentionPill | undefined {
  // Undefined leaves the pill to the State, but null continues, so that an IN_PROGRESS task
  // without a run can still show "No run observed".
  if (run === undefined) return undefined;
  if (attention === "died-silently") return pill("needs", "Died without output", "gate");
  // Tested before the alive flag, so a queued run doesn't show as "Process alive".
  if (run?.status === "queued") return pill("needs", "Queued");
  if (state === "IN_PROGRESS") {
    // Must precede the check for an ended run. Otherwise a run that isn't alive and has an unknown
    // outcome would be labelled "Run ended".
    if (attention === "run-unknown") return pill("needs", "Outcome unknown", "gate");
    if (run && !alive) return pill("needs", "Run ended", "gate");
    if (attention === "agent-quiet") return pill("needs", "No word from the agent", "gate");
    if (attention === "never-ignited") return pill("needs", "No run observed", "gate");
    if (attention === null && agentReportDecides) return pill("running", "Agent reports working");
  }
  if (attention === "state-conflict") return pill("needs", "Records disagree", "gate");
  // Undefined makes the caller use the pill for the State.
  return alive ? pill("running", "Process alive", "run") : undefined;
}

function statePill(state: StateRead): AttentionPill {
  if (REVIEW_WAITING_STATES.has(state)) return pill("needs", "Gate open", "gate");
  if (AWAITING_DISPATCH_STATES.has(state)) return pill("needs", "Dispatch");
  if (SEALED_STATES.has(state)) return pill("sealed", "Sealed", "seal");
  if (state === "DEFERRED") return pill("sealed", "Deferred", "seal");
  return pill("running", state === "IN_PROGRESS" ? "Running" : "Unknown", "run");
}
