import type { AcceptedTask, OpsSnapshot } from "../../common/board/opsSnapshot.js";
import { factsByTask } from "../../common/board/standing.js";
import { normalizeTaskId } from "./laneTarget.js";

/** The accepted work of a task, for callers that don't know its packet. */
export function acceptedWork(ops: OpsSnapshot | null, taskId: string): AcceptedTask | undefined {
  const { accepted } = factsByTask(ops)(normalizeTaskId(taskId));
  // An accept that only checks show needs the packet's word for it.
  return accepted?.byChecks ? undefined : accepted;
}

/** The operator accepted only what an agent said, and nobody's work on the task was merged before. */
export function isOnlyReviewed(accepted: AcceptedTask | undefined): boolean {
  return accepted?.choosesNothing === true && accepted.mergedAt === undefined;
}
