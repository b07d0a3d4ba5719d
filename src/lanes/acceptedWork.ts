import type { AcceptedTask, OpsSnapshot } from "../../common/board/opsSnapshot.js";
import { acceptedStates, type StateRead } from "../../common/board/packet/states.js";
import { laneControlVerified } from "./chainHead.js";
import { normalizeTaskId } from "./laneTarget.js";

/**
 * The work of a task that the operator has taken. Several agents can work on one task, and only one
 * of them has it taken. `state` is the packet's: records of earlier days say nothing without it.
 */
export function acceptedWork(
  ops: OpsSnapshot | null | undefined,
  taskId: string,
  state: StateRead = "UNKNOWN",
): AcceptedTask | undefined {
  if (!ops || !laneControlVerified(ops)) return undefined;
  const taken = ops.acceptedTasks.find((task) => task.taskId === normalizeTaskId(taskId));
  return taken?.byChecks && !acceptedStates.has(state) ? undefined : taken;
}
