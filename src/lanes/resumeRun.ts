import { safeAgentSlug } from "../../common/board/lanes.js";
import type { OpsSnapshot } from "../../common/board/opsSnapshot.js";
import type { StateRead } from "../../common/board/packet/states.js";
import { textOrAbsent } from "../../common/lib/json.js";
import { isLiveStatus, type RunRecord } from "../../common/runs/runs.js";
import { laneDispatches } from "./laneRecords.js";
import { normalizeTaskId } from "./laneTarget.js";
import type { RunContext } from "./startLane.js";

/** A started task on which nothing runs: its agent can run there. */
export interface ResumableRun {
  agentId: string;
  /** The instructions of its start. */
  handoffPath: string;
  workspace: string;
  mode: string;
  /** Its last run since then. */
  last: RunRecord | undefined;
}

/** What its run needs. */
export function resumedContext({ last, handoffPath, workspace, mode }: ResumableRun): RunContext {
  return { handoffPath, workspace, mode, repo: null, resumed: { last } };
}

/** How a task in progress on which nothing runs can go on: in its copy, or only by a new start. */
type ResumeChoice = ({ kind: "run" } & ResumableRun) | { kind: "start-again"; agentId: string };

export interface ResumeQuestion {
  ops: OpsSnapshot | null;
  taskId: string;
  state: StateRead;
  /** Asks for this agent alone, who may be out while others have returned. */
  agentId?: string;
  /** Those of this board, newest first. Null: not known yet. */
  runs: readonly RunRecord[] | null;
}

export function resumeRunChoice(question: ResumeQuestion): ResumeChoice | null {
  const { ops, taskId, state, runs, agentId: asked } = question;
  if (!runs || (state !== "IN_PROGRESS" && !asked)) return null;
  if (ops?.laneControlIntegrity !== "verified") return null;
  const task = normalizeTaskId(taskId);
  const isOf = (record: { taskId: string; agent: string }, agent = asked) =>
    normalizeTaskId(record.taskId) === task &&
    (!agent || safeAgentSlug(record.agent) === safeAgentSlug(agent));
  if (runs.some((run) => isOf(run) && isLiveStatus(run.status))) return null;

  const assigned = ops.laneAssignments.filter((assignment) => isOf(assignment));
  const started = assigned.flatMap(({ assignmentId, agent }) => {
    const dispatch = laneDispatches(ops, task, agent).find(({ id }) => id === assignmentId);
    return dispatch ? [{ agentId: agent, dispatch }] : [];
  });
  const [newest] = started.sort(
    (a, b) => (b.dispatch.chainPosition ?? 0) - (a.dispatch.chainPosition ?? 0),
  );
  if (!newest) return null;
  const { agentId, dispatch } = newest;
  const workspace = textOrAbsent(dispatch.pin?.sandboxWorkspace);
  const { inboxPath: handoffPath, mode, at } = dispatch;
  if (!workspace || !handoffPath) return { kind: "start-again", agentId };
  const last = runs.find(
    (run) => isOf(run, agentId) && Date.parse(run.startedAt) >= Date.parse(at),
  );
  return { kind: "run", agentId, handoffPath, workspace, mode, last };
}
