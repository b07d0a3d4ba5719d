import type { OpsSnapshot } from "../../common/board/opsSnapshot.js";
import type { LaneStanding } from "../../common/board/standing.js";
import { nameOnBoard } from "../agents/agentNames.js";
import { normalizeTaskId } from "../lanes/laneTarget.js";
import { trustedDispatchPin } from "../lanes/verifyState.js";
import type { CommandIntent } from "./acts/laneDialog.js";

export const MERGE_FIRST = "Merge it or request changes first.";
export const NEW_TASK = "Create a new task for what should follow.";

/** Why a command would reach nobody, or put finished work out of reach. Null if it makes sense. */
export function commandLimit(
  intent: CommandIntent,
  { stage, acts }: Pick<LaneStanding, "stage" | "acts">,
): string | null {
  const isOver = stage === "merged" || stage === "notChosen";
  // What the agent returned after a merge can be sent back, with the note.
  if (isOver && !acts.includes("requestChanges")) return NEW_TASK;
  if (intent === "reassign" && stage === "accepted") return MERGE_FIRST;
  return null;
}

/** What becomes of an agent's work if another one gets its task. Null if there is none. */
export function leftByReassign(
  ops: OpsSnapshot | null,
  taskId: string,
  { agent, stage }: LaneStanding,
): string | null {
  const pin = trustedDispatchPin(ops, taskId, agent);
  const name = nameOnBoard(agent, ops?.agents);
  const sentences = [
    stage === "returned" && `What ${name} returned can’t be accepted afterwards.`,
    pin.ok && `${staysIn(name, pin.branch)} ${LED_THERE}, and quote your reason.`,
  ];
  return sentences.filter(Boolean).join(" ") || null;
}

const staysIn = (agent: string, branch: string) =>
  `Whatever ${agent} did stays in its copy, on the branch ${branch}.`;

const LED_THERE = "The new agent’s instructions lead there";

/** Where the work of the agents lies that had the task before. */
export function formerWork(ops: OpsSnapshot, taskId: string): readonly string[] {
  return ops.formerAssignees.flatMap(({ formerAgent, branch, isOthers, ...move }) => {
    if (branch === undefined || move.taskId !== normalizeTaskId(taskId)) return [];
    const name = nameOnBoard(formerAgent, ops.agents);
    const work = `${name} had this task before. ${staysIn("it", branch)}`;
    return isOthers ? work : `${work} ${LED_THERE}.`;
  });
}
