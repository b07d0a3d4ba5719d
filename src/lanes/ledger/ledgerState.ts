/*
 * Derives a task's ledger state and its attention pill from the same facts. Both exported
 * functions ask exceptionOf first, so an exception outranks the stage in either result. Without
 * one, the stage picks an entry from a table, unless the run or the observation of the lane calls
 * for something else. Nothing is stored between calls.
 */
import { isParkedState } from "../../../common/board/packet/states.js";
import type { Stage } from "../../../common/board/standing.js";
import type {
  AttentionPill,
  LaneAttention,
  LaneObservation,
  LedgerState,
  ObservedRun,
} from "./ledgerRow.js";
import type { TaskFacts } from "./taskFacts.js";

/** What decides before the task's stage does. */
type Exception = "integrity" | "parked" | "needs" | "held" | "blocked";

/**
 * The first match wins, so the order is the ranking. A parked packet with a held lane gives
 * "parked", and a BLOCKED packet with a held lane gives "held".
 */
function exceptionOf({
  packet,
  integrity,
  heldLanes,
  needsOperator,
}: TaskFacts): Exception | undefined {
  // An integrity that is still undefined ends here too, so no later test relies on a record that
  // wasn't verified.
  if (integrity !== "verified") return "integrity";
  if (isParkedState(packet.state)) return "parked";
  if (needsOperator) return "needs";
  if (heldLanes.length > 0) return "held";
  return packet.state === "BLOCKED" ? "blocked" : undefined;
}

/**
 * "given" leads to "needs" only because ledgerState returns "unobserved" earlier while the runs
 * are unread.
 */
const STAGE_STATES: Readonly<Record<Stage, LedgerState>> = {
  working: "running",
  accepted: "merge",
  merged: "parked",
  returned: "review",
  ended: "needs",
  given: "needs",
  new: "dispatch",
  notChosen: "parked",
};

export function ledgerState(facts: TaskFacts, { attention }: LaneObservation): LedgerState {
  const exception = exceptionOf(facts);
  if (exception) return exception;
  const { stage } = facts.standing;
  // Until the runs were read, it isn't known whether the agent works.
  if (stage === "given" && facts.run === undefined) return "unobserved";
  // A conflict outranks the stage: a "merged" task whose records disagree becomes "needs" instead
  // of "parked".
  return attention === "state-conflict" ? "needs" : STAGE_STATES[stage];
}

function pill(
  bucket: AttentionPill["bucket"],
  label: string,
  pillClass: AttentionPill["pillClass"] = "",
): AttentionPill {
  return { bucket, label, pillClass };
}

const EXCEPTION_PILLS: Readonly<Record<Exception, AttentionPill>> = {
  integrity: pill("integrity", "Fail closed", "integrity"),
  parked: pill("sealed", "Deferred", "seal"),
  needs: pill("needs", "Needs operator", "gate"),
  held: pill("needs", "Held", "hold"),
  blocked: pill("blocked", "Blocked", "blk"),
};

/**
 * These apply when neither an exception, a dispute nor observedPill has supplied a pill.
 */
const STAGE_PILLS: Readonly<Record<Stage, AttentionPill>> = {
  working: pill("running", "Running", "run"),
  accepted: pill("needs", "To merge", "gate"),
  merged: pill("sealed", "Sealed", "seal"),
  returned: pill("needs", "Gate open", "gate"),
  ended: pill("needs", "Run ended", "gate"),
  given: pill("needs", "No run observed", "gate"),
  new: pill("needs", "Dispatch"),
  notChosen: pill("sealed", "Sealed", "seal"),
};

export function attentionPill(facts: TaskFacts, observation: LaneObservation): AttentionPill {
  const exception = exceptionOf(facts);
  if (exception) return EXCEPTION_PILLS[exception];
  const { stage } = facts.standing;
  // Undefined means that the runs weren't read, while null goes on to the checks below. Until then
  // "given" borrows the pill of "working", because "No run observed" would claim a look that
  // didn't happen.
  if (facts.run === undefined) return STAGE_PILLS[stage === "given" ? "working" : stage];
  // An ended run already needs the operator, so a conflict doesn't replace its pill with "Records
  // disagree".
  const isDisputed = observation.attention === "state-conflict" && stage !== "ended";
  return isDisputed ? DISPUTED : (observedPill(facts.run, observation) ?? STAGE_PILLS[stage]);
}

const DISPUTED = pill("needs", "Records disagree", "gate");

/**
 * Attentions without an entry fall through to the run's status in observedPill.
 */
const ATTENTION_PILLS: Readonly<Partial<Record<LaneAttention, AttentionPill>>> = {
  "died-silently": pill("needs", "Died without output", "gate"),
  "run-unknown": pill("needs", "Outcome unknown", "gate"),
  "agent-quiet": pill("needs", "No word from the agent", "gate"),
};

/** The pill that the run or the agent's report calls for, if it says more than the stage. */
function observedPill(
  run: ObservedRun,
  { attention, alive, agentReportDecides }: LaneObservation,
): AttentionPill | undefined {
  // Attention comes before signs of life, so "run-unknown" shows "Outcome unknown" even if alive
  // is set.
  if (attention && ATTENTION_PILLS[attention]) return ATTENTION_PILLS[attention];
  if (run?.status === "queued") return pill("running", "Queued");
  if (alive) return pill("running", "Process alive", "run");
  return agentReportDecides ? pill("running", "Agent reports working") : undefined;
}
