/*
 * Checks a step against the task's standing, which is worked out from the board snapshot, the
 * task's State and the runs in the run store. If none of the wanted acts is possible for the
 * agent, the answer is a sentence with the reason, and a remedy where there is one. The run store
 * is read at the moment of the call, so a refusal holds only for that moment.
 */
import { safeAgentSlug } from "../../common/board/lanes.js";
import type { OpsSnapshot } from "../../common/board/opsSnapshot.js";
import type { StateRead } from "../../common/board/packet/states.js";
import { actsFor, laneOf, type Stage, type StandingAct } from "../../common/board/standing.js";
import { isLiveStatus } from "../../common/runs/runs.js";
import { standingOnBoard } from "../lanes/standingOnBoard.js";
import { runStore } from "../runs/useRuns.js";
import type { StartRefusal } from "./startRefusal.js";

interface Step {
  ops: OpsSnapshot;
  taskId: string;
  /** The task's State on the board. */
  state: StateRead;
  agentId: string;
  agentName: string;
  /** The acts of which one must be possible now. */
  acts: readonly StandingAct[];
}

/** Why a step isn't among those that the task's standing allows. Null if it is. */
export function notNow({ ops, taskId, state, acts, ...agent }: Step): StartRefusal | null {
  const { agentId, agentName } = agent;
  const runs = runStore.getState().boardRuns;
  const task = standingOnBoard({ ops, taskId, state, runs });
  const possible = actsFor(task, agentId);
  // A reopenable lane lets a request for changes through even when actsFor doesn't list that act.
  const isReopened = acts.includes("requestChanges") && laneOf(task, agentId)?.isReopenable;
  if (isReopened || possible.some((act) => acts.includes(act))) return null;
  // Both names are turned into slugs first, so that different spellings of one agent still match.
  const live = runs.find(
    (run) =>
      run.taskId === taskId &&
      safeAgentSlug(run.agent) === safeAgentSlug(agentId) &&
      isLiveStatus(run.status),
  );
  const isFormer = task.formerAgents.includes(safeAgentSlug(agentId));
  // The order matters: a closed or blocked task is named first, then a reassignment, then the
  // stage. A former agent of a BLOCKED task thus reads that it is blocked. An agent without a lane
  // gets the stage of the whole task.
  const why =
    SET_ASIDE[state] ?? (isFormer ? GIVEN_AWAY : WHY[laneOf(task, agentId)?.stage ?? task.stage]);
  const message = `Nothing was started: ${why(agentName, taskId)}`;
  if (live) return { message, remedies: [{ kind: "stopRun", runId: live.runId }] };
  // Starting can be possible here only if the caller didn't ask for it, or null would have been
  // returned above.
  return { message, remedies: possible.includes("start") ? [{ kind: "startAgain" }] : [] };
}

type Sentence = (agent: string, taskId: string) => string;

const SET_ASIDE: Partial<Record<StateRead, Sentence>> = {
  CLOSED: (_, taskId) => `${taskId} is closed.`,
  BLOCKED: (_, taskId) => `${taskId} is blocked. Unblock it first.`,
};

const GIVEN_AWAY: Sentence = (agent, taskId) =>
  `you gave ${taskId} to another agent. REASSIGN it to ${agent} first.`;

const NEEDS_INSTRUCTIONS: Sentence = (agent, taskId) =>
  `${agent} has no current instructions for ${taskId}. Start the task first.`;

const WHY: Readonly<Record<Stage, Sentence>> = {
  working: (agent, taskId) =>
    `${agent} is already working on ${taskId}. Stop it, or wait for its return.`,
  returned: (agent, taskId) =>
    `${agent}’s work on ${taskId} waits for your review. Accept it, or request changes.`,
  accepted: (_, taskId) => `the work on ${taskId} was accepted, and can be merged.`,
  merged: (_, taskId) => `the work on ${taskId} was accepted.`,
  notChosen: (_, taskId) => `the work of another agent on ${taskId} was accepted.`,
  ended: NEEDS_INSTRUCTIONS,
  given: NEEDS_INSTRUCTIONS,
  new: NEEDS_INSTRUCTIONS,
};
