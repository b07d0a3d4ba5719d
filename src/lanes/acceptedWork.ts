import type { AcceptedTask, OpsSnapshot } from "../../common/board/opsSnapshot.js";
import { acceptedStates, type StateRead } from "../../common/board/packet/states.js";
import { laneControlVerified } from "../board/chainHead.js";
import { normalizeTaskId } from "./laneTarget.js";

/**
 * The accepted work of a task. Several agents can work on one task, but only one agent's work is
 * accepted. `state` is the packet's State, which older records need to be understood.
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
