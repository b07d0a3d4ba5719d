/*
 * Finds out whether a task can go on in the workspace of its last dispatch. The question brings
 * the records and runs; resumeRunChoice first rules out unverified records and live runs, then
 * matches assignments with dispatches and takes the newest. Null means that there is nothing to
 * offer.
 */
import { safeAgentSlug } from "../../common/board/lanes.js";
import type { OpsSnapshot } from "../../common/board/opsSnapshot.js";
import type { StateRead } from "../../common/board/packet/states.js";
import { textOrAbsent } from "../../common/lib/json.js";
import { isLiveStatus, type RunRecord } from "../../common/runs/runs.js";
import type { ResumableRun } from "../lanes/LaneOperatorControls.js";
import { laneDispatches } from "../lanes/laneRecords.js";
import { normalizeTaskId } from "../lanes/laneTarget.js";

/** How a task in progress on which nothing runs can go on: in its copy, or only by a new start. */
export type ResumeChoice =
  ({ kind: "run" } & ResumableRun) | { kind: "start-again"; agentId: string };

export interface ResumeQuestion {
  ops: OpsSnapshot | null;
  taskId: string;
  state: StateRead;
  /** Asks for this agent alone, who may be out while others have returned. */
  agentId?: string;
  /** Those of this board. */
  runs: readonly RunRecord[];
}

export function resumeRunChoice(question: ResumeQuestion): ResumeChoice | null {
  const { ops, taskId, state, runs, agentId: asked } = question;
  // Asking for one agent lifts the condition on the state, but not the one on the records. Without
  // ops, the comparison fails too.
  if ((state !== "IN_PROGRESS" && !asked) || ops?.laneControlIntegrity !== "verified") return null;
  const task = normalizeTaskId(taskId);
  const isMeant = (record: { taskId: string; agent: string }) =>
    normalizeTaskId(record.taskId) === task &&
    (!asked || safeAgentSlug(record.agent) === safeAgentSlug(asked));
  if (runs.some((run) => isMeant(run) && isLiveStatus(run.status))) return null;

  // An assignment without a dispatch of the same id drops out, so a task that was assigned but not
  // dispatched gives null.
  const started = ops.laneAssignments.filter(isMeant).flatMap(({ assignmentId, agent }) => {
    const dispatch = laneDispatches(ops, task, agent).find(({ id }) => id === assignmentId);
    return dispatch ? [{ agentId: agent, dispatch }] : [];
  });
  const [newest] = started.sort(
    (a, b) => (b.dispatch.chainPosition ?? 0) - (a.dispatch.chainPosition ?? 0),
  );
  if (!newest) return null;
  const { agentId, dispatch } = newest;
  const workspace = textOrAbsent(dispatch.pin?.sandboxWorkspace);
  const { inboxPath, mode } = dispatch;
  // Going on needs both the workspace and the inbox path; without either, only the agent is kept.
  return workspace && inboxPath
    ? { kind: "run", agentId, inboxPath, workspace, mode }
    : { kind: "start-again", agentId };
}
