import type { OpsSnapshot } from "../../common/board/opsSnapshot.js";
import { dashSlug } from "../agents/assignee.js";
import type { DriftResult } from "./driftNotifications.js";
import type { DriftFlag } from "./textCheck/decisionDrift.js";

/**
 * Decides how to react to returns that go against decisions. An agent is reminded of each decision
 * once; after that, the operator is told. Earlier reminders are read from the board's record, so
 * they aren't forgotten when the page closes.
 */

export interface DriftReaction {
  /**
   * `reground`: remind the agent. `escalate`: the agent was already reminded, so tell the operator.
   */
  kind: "reground" | "escalate";
  /** The agent of the lane, as a slug. */
  laneId: string;
  signalId: string;
  taskId: string;
  flag: DriftFlag;
}

/**
 * Plans one reaction for each lane and decision, no matter how many returns or findings there are.
 */
export function planDriftReactions(
  results: readonly DriftResult[],
  { autoRegrounds, pendingRegrounds }: Pick<OpsSnapshot, "autoRegrounds" | "pendingRegrounds">,
): DriftReaction[] {
  const lastReminders = new Map(
    autoRegrounds.map((reminder) => [keyOf(reminder), reminder.chainPosition]),
  );
  // The agent gets these with its next dispatch, so it hasn't ignored them.
  const undelivered = new Set(pendingRegrounds.map(keyOf));
  const reactions = new Map<string, DriftReaction>();
  for (const { agentId, signalId, taskId, chainPosition = Infinity, flags } of results) {
    const laneId = dashSlug(agentId);
    for (const flag of flags) {
      const key = reactionKey(laneId, flag.contradictedDecisionId);
      const remindedAt = lastReminders.get(key);
      // A reminder that is newer than this return was already made for it.
      const isAnswered =
        undelivered.has(key) || (remindedAt !== undefined && remindedAt > chainPosition);
      if (isAnswered || reactions.has(key)) continue;
      const kind = remindedAt === undefined ? "reground" : "escalate";
      reactions.set(key, { kind, laneId, signalId, taskId, flag });
    }
  }
  return [...reactions.values()];
}

function keyOf(reminder: { agent: string; regroundedDecisionId: string }): string {
  return reactionKey(dashSlug(reminder.agent), reminder.regroundedDecisionId);
}

function reactionKey(laneId: string, decisionId: string): string {
  return `${laneId}::${decisionId}`;
}
