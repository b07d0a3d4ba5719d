/**
 * How often a lane is reminded of a decision before the operator is told. Reminders are counted for
 * each lane and decision.
 */

const DEFAULT_MAX_REGROUNDS = 1;

export interface RegroundAction {
  /** The lane's agent. */
  laneId: string;
  decisionId: string;
  decisionText: string;
  kind: "reground" | "escalate";
  /** After this action. */
  regroundCount: number;
}

export function regroundKey(laneId: string, decisionId: string): string {
  return `${laneId}::${decisionId}`;
}

/** One flag for what a run prints against a decision, however often it prints it. */
export function midFlightFlagKey(runId: string, decisionId: string): string {
  return `${runId}::${decisionId}`;
}

export function regroundOrEscalate(
  drift: Pick<RegroundAction, "laneId" | "decisionId" | "decisionText">,
  priorCount: number,
  maximum = DEFAULT_MAX_REGROUNDS,
): RegroundAction {
  return priorCount < maximum
    ? { ...drift, kind: "reground", regroundCount: priorCount + 1 }
    : { ...drift, kind: "escalate", regroundCount: priorCount };
}

export function applyRegroundCount(
  counts: ReadonlyMap<string, number>,
  action: RegroundAction,
): ReadonlyMap<string, number> {
  if (action.kind === "escalate") return counts;
  const key = regroundKey(action.laneId, action.decisionId);
  return new Map(counts).set(key, action.regroundCount);
}

/** Ends the sentence about an automatic check whose answer wasn't used. */
export const REFEREE_NOT_INDEPENDENT_TEXT =
  "the referee that answered is from a company this agent runs on.";

export const DRIFT_NOT_RETAINED_TEXT =
  "Drift flags are not retained across sessions; paste or review a return to check it fresh.";
