import type { LaneAssignment } from "../../common/board/lanes.js";
import type { OpsSnapshot } from "../../common/board/opsSnapshot.js";
import { RETURN_ON_TABLE_STATES, type StateRead } from "../../common/board/packet/states.js";
import { latestLaneReturn } from "../lanes/laneRecords.js";

/**
 * The State of a task that the operator gave to another agent. Until the new agent returns its
 * work, the packet still shows the previous agent's return.
 */
export function stateAfterMove(
  state: StateRead,
  ops: OpsSnapshot | null,
  taskId: string,
): StateRead {
  if (!RETURN_ON_TABLE_STATES.has(state) && state !== "IN_PROGRESS") return state;
  const lanes = ops?.laneAssignments.filter((lane) => lane.taskId === taskId) ?? [];
  if (!ops || lanes.length === 0 || lanes.some((lane) => !isAwaited(lane, ops))) return state;
  const isStarted = lanes.some((lane) => lane.assignmentId !== lane.reassignRecordId);
  return isStarted ? "IN_PROGRESS" : "READY";
}

function isAwaited({ taskId, laneId, agent }: LaneAssignment, ops: OpsSnapshot): boolean {
  const move = ops.formerAssignees.findLast(
    (former) => former.taskId === taskId && former.assignedLaneId === laneId,
  );
  const returned = latestLaneReturn(ops, taskId, agent)?.chainPosition ?? 0;
  return move !== undefined && returned < move.chainPosition;
}
