import type { OpsSnapshot } from "../../common/board/opsSnapshot.js";
import { dashSlug } from "../agents/assignee.js";
import type { DriftResult } from "./driftNotifications.js";
import type { DriftFlag } from "./textCheck/decisionDrift.js";

/**
 * What follows when returns go against decisions. An agent is reminded of a decision once. Its
 * reminders are read from the board's record, so closing the page forgets none.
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

/** One reaction for each lane and decision, however many returns and flags there are. */
export function planDriftReactions(
  results: readonly DriftResult[],
  reminders: OpsSnapshot["autoRegrounds"],
): DriftReaction[] {
  const lastReminders = new Map(
    reminders.map((reminder) => [
      reactionKey(dashSlug(reminder.agent), reminder.regroundedDecisionId),
      reminder.chainPosition,
    ]),
  );
  const reactions = new Map<string, DriftReaction>();
  for (const { agentId, signalId, taskId, chainPosition = Infinity, flags } of results) {
    const laneId = dashSlug(agentId);
    for (const flag of flags) {
      const key = reactionKey(laneId, flag.contradictedDecisionId);
      const remindedAt = lastReminders.get(key);
      // The reminder came after this return, so it answered it.
      const isAnswered = remindedAt !== undefined && remindedAt > chainPosition;
      if (isAnswered || reactions.has(key)) continue;
      const kind = remindedAt === undefined ? "reground" : "escalate";
      reactions.set(key, { kind, laneId, signalId, taskId, flag });
    }
  }
  return [...reactions.values()];
}

function reactionKey(laneId: string, decisionId: string): string {
  return `${laneId}::${decisionId}`;
}
