import { safeAgentSlug } from "../../../common/board/lanes.js";
import { lanesWithNext, nextLane } from "../../../common/board/nextActs.js";
import type { OpsSnapshot } from "../../../common/board/opsSnapshot.js";
import type { TaskStanding } from "../../../common/board/standing.js";
import { textOrAbsent } from "../../../common/lib/json.js";
import type { RunRecord } from "../../../common/runs/runs.js";
import type { Handoff } from "../../dispatch/runAgent.js";
import { latestDispatchFor } from "../../lanes/laneRecords.js";
import { normalizeTaskId } from "../../lanes/laneTarget.js";
import { runWith } from "../../runs/runRecords.js";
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
  /** The runs of this board, newest first. Null if they weren't read yet. */
  runs: readonly RunRecord[] | null;
}

/** How the task can go on with the instructions that this agent has. */
export function resumableRun(
  question: ResumeQuestion & { agentId: string },
): ResumableRun | undefined {
  const agent = safeAgentSlug(question.agentId);
  return resumableRuns(question).find((run) => safeAgentSlug(run.agentId) === agent);
}

/** The same for each agent whose next step is a run, the operator's next one first. */
export function resumableRuns({ ops, standing, runs, ...question }: ResumeQuestion) {
  if (!ops || !runs) return [];
  const taskId = normalizeTaskId(question.taskId);
  const lanes = lanesWithNext(standing, "run", "runAgain", "handOver");
  const first = nextLane({ lanes });
  const inOrder = lanes.toSorted((a, b) => Number(b === first) - Number(a === first));
  return inOrder.flatMap((lane): ResumableRun[] => {
    const dispatch = latestDispatchFor(ops, taskId, lane.agent);
    if (!dispatch) return [];
    const { packetPath, inboxPath: handoffPath, mode, agentId = lane.agent } = dispatch;
    const workspace = textOrAbsent(dispatch.pin?.sandboxWorkspace) || null;
    const last = runWith(dispatch, runs, { taskId, agent: agentId });
    const isUnfinished = lane.returned !== undefined;
    const handoff = { taskId, packetPath, handoffPath, mode, workspace };
    return [{ agentId, handoff, canRun: lane.acts[0] !== "handOver", last, isUnfinished }];
  });
}
