import type { OpsSnapshot } from "../../../common/board/opsSnapshot.js";
import { laneTargetsForTask } from "../../lanes/laneAssignments.js";
import { latestDispatchFor, latestLaneReturn } from "../../lanes/laneRecords.js";

/**
 * The other agents of a task that were sent out and haven't returned since. All share the task's
 * State, so nobody's work can be judged until then.
 */
export function awaitedAgents(ops: OpsSnapshot | null, taskId: string, agentId: string): string[] {
  if (!ops) return [];
  return laneTargetsForTask(ops, taskId)
    .map((lane) => lane.agentId)
    .filter((other) => {
      const sentAt = latestDispatchFor(ops, taskId, other)?.chainPosition ?? 0;
      const returnedAt = latestLaneReturn(ops, taskId, other)?.chainPosition ?? 0;
      return other !== agentId && sentAt > returnedAt;
    });
}
