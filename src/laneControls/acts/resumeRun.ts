import type { OpsSnapshot } from "../../../common/board/opsSnapshot.js";
import { laneOf, type StandingAct, type TaskStanding } from "../../../common/board/standing.js";
import { textOrAbsent } from "../../../common/lib/json.js";
import { followsDispatch, type RunRecord } from "../../../common/runs/runs.js";
import type { Handoff } from "../../dispatch/runAgent.js";
import { latestDispatchFor } from "../../lanes/laneRecords.js";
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
  /** The agent returned that it can't go on. */
  isUnfinished: boolean;
}

export function resumedContext({ last, isUnfinished, handoff, canRun }: ResumableRun): RunContext {
  return { handoff, canRun, repo: null, resumed: { last, isUnfinished } };
}

interface ResumeQuestion {
  ops: OpsSnapshot | null;
  taskId: string;
  standing: TaskStanding;
  /** Default: the agent whose lane comes first. */
  agentId?: string;
  /** The runs of this board, newest first. Null if they weren't read yet. */
  runs: readonly RunRecord[] | null;
}

const RESUMING: ReadonlySet<StandingAct | undefined> = new Set(["run", "runAgain", "handOver"]);

/** How the task can go on with the instructions that its agent has. */
export function resumableRun(question: ResumeQuestion): ResumableRun | undefined {
  const { ops, standing, runs, agentId: asked } = question;
  const lane = asked === undefined ? standing.lanes[0] : laneOf(standing, asked);
  if (!ops || !runs || !lane || !RESUMING.has(lane.acts[0])) return undefined;
  const taskId = normalizeTaskId(question.taskId);
  const dispatch = latestDispatchFor(ops, taskId, lane.agent);
  if (!dispatch) return undefined;
  const { packetPath, inboxPath: handoffPath, mode, agentId = lane.agent } = dispatch;
  const workspace = textOrAbsent(dispatch.pin?.sandboxWorkspace) || null;
  const last = runs.find(
    (run) => run.taskId === taskId && run.agent === agentId && followsDispatch(run, dispatch),
  );
  const isUnfinished = lane.returned !== undefined;
  const handoff = { taskId, packetPath, handoffPath, mode, workspace };
  return { agentId, handoff, canRun: lane.acts[0] !== "handOver", last, isUnfinished };
}
