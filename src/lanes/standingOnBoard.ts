import type { OpsSnapshot } from "../../common/board/opsSnapshot.js";
import type { StateRead } from "../../common/board/packet/states.js";
import { factsByTask, type TaskStanding, taskStanding } from "../../common/board/standing.js";
import type { RunRecord } from "../../common/runs/runs.js";
import { normalizeTaskId } from "./laneTarget.js";
import { returnStep } from "./returnStep.js";

interface StandingQuestion {
  ops: OpsSnapshot | null;
  taskId: string;
  /** The State of the task's packet. */
  state: StateRead;
  /** The runs of this board. Null if they weren't read yet. */
  runs: readonly RunRecord[] | null;
}

/** How one task stands. Whoever has its row in the ledger finds the same there. */
export function standingOnBoard(question: StandingQuestion): TaskStanding {
  const { ops, state, runs } = question;
  const taskId = normalizeTaskId(question.taskId);
  return taskStanding(state, factsByTask(ops)(taskId), {
    runs: runs?.filter((run) => run.taskId === taskId) ?? [],
    returnStep: (...lane) => returnStep(ops, taskId, ...lane),
  });
}
