import type { OpsSnapshot } from "../../common/opsSnapshot.js";
import { dashSlug } from "../agents/assignee.js";
import type { DriftFlag } from "./decisionDrift.js";
import type { DriftResult } from "./driftNotifications.js";

/**
 * What follows when returns go against decisions. An agent is reminded of a decision once. Reminders
 * are counted on the board's record, so closing the page forgets none.
 */

export interface DriftReaction {
  /** `escalate`: reminding didn't help, so the operator is told. */
  kind: "reground" | "escalate";
  /** The lane's agent, as a slug. */
  laneId: string;
  signalId: string;
  taskId: string;
  flag: DriftFlag;
}

const MAX_REGROUNDS = 1;

/** One reaction for each lane and decision, however many returns and flags there are. */
export function planDriftReactions(
  results: readonly DriftResult[],
  /** Those on the record, of all tasks. */
  regrounds: OpsSnapshot["autoRegrounds"],
): DriftReaction[] {
  const counts = regroundCounts(regrounds);
  const reactions = new Map<string, DriftReaction>();
  for (const { agentId, signalId, taskId, flags } of results) {
    const laneId = dashSlug(agentId);
    for (const flag of flags) {
      const key = regroundKey(laneId, flag.contradictedDecisionId);
      if (reactions.has(key)) continue;
      const kind = (counts.get(key) ?? 0) < MAX_REGROUNDS ? "reground" : "escalate";
      reactions.set(key, { kind, laneId, signalId, taskId, flag });
    }
  }
  return [...reactions.values()];
}

function regroundCounts(regrounds: OpsSnapshot["autoRegrounds"]): ReadonlyMap<string, number> {
  const counts = new Map<string, number>();
  for (const { agent, regroundedDecisionId } of regrounds) {
    const key = regroundKey(dashSlug(agent), regroundedDecisionId);
    counts.set(key, (counts.get(key) ?? 0) + 1);
  }
  return counts;
}

function regroundKey(laneId: string, decisionId: string): string {
  return `${laneId}::${decisionId}`;
}
