import { safeAgentSlug } from "../../../common/board/lanes.js";
import type { OpsSnapshot } from "../../../common/board/opsSnapshot.js";
import type { StateRead } from "../../../common/board/packet/states.js";
import { textOrAbsent } from "../../../common/lib/json.js";
import { isLiveStatus, type RunRecord } from "../../../common/runs/runs.js";
import type { Handoff } from "../../dispatch/runAgent.js";
import { laneDispatches } from "../../lanes/laneRecords.js";
import { normalizeTaskId } from "../../lanes/laneTarget.js";
import type { RunContext } from "./startLane.js";

/** A task that was started but has no active run, so that its agent can get to work. */
export interface ResumableRun {
  agentId: string;
  handoff: Handoff;
  /** Otherwise the operator gives the agent its instructions himself. */
  canRun: boolean;
  /** The last run since the task was started. */
  last: RunRecord | undefined;
}

export function resumedContext({ last, handoff, canRun }: ResumableRun): RunContext {
  return { handoff, canRun, repo: null, resumed: { last } };
}

/**
 * How a started task without an active run can continue: `run` uses its existing copy,
 * `start-again` needs a new start.
 */
type ResumeChoice = ({ kind: "run" } & ResumableRun) | { kind: "start-again"; agentId: string };

export interface ResumeQuestion {
  ops: OpsSnapshot | null;
  taskId: string;
  state: StateRead;
  /** Limits the question to this agent. It may still be working although others have returned. */
  agentId?: string;
  /** The runs of this board, newest first. Null if they weren't read yet. */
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
  const workspace = textOrAbsent(dispatch.pin?.sandboxWorkspace) || null;
  const { inboxPath: handoffPath, packetPath, mode, at } = dispatch;
  const canRun = ops.agents.find(({ id }) => id === agentId)?.hasManagedRun ?? true;
  if (!handoffPath || (canRun && !workspace)) return { kind: "start-again", agentId };
  const last = runs.find(
    (run) => isOf(run, agentId) && Date.parse(run.startedAt) >= Date.parse(at),
  );
  const handoff = { taskId: task, packetPath, handoffPath, mode, workspace };
  return { kind: "run", agentId, handoff, canRun, last };
}
