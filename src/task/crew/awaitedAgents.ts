import type { OpsSnapshot } from "../../../common/board/opsSnapshot.js";
import { laneTargetsForTask } from "../../lanes/laneAssignments.js";
import { latestDispatchFor, latestLaneReturn } from "../../lanes/laneRecords.js";

/**
 * The other agents that received the task and haven't returned it yet. All agents share the task's
 * State, so no one's work can be reviewed until then.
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
