import { laneControlId, safeAgentSlug } from "../../common/board/lanes.js";
import { nameOnOpenBoard } from "../agents/agentNames.js";

/** The lane that an action applies to. */
export interface LaneTarget {
  taskId: string;
  /** Normalized, so that it can be compared. */
  agentId: string;
  laneId: string;
  /** The task's packet that the action applies to. */
  packetPath: string;
}

/** Identifies the lane if a task has several. */
export function laneLabel({ agentId, taskId }: Pick<LaneTarget, "agentId" | "taskId">): string {
  return `run · ${nameOnOpenBoard(agentId)}::${taskId}`;
}

export function normalizeTaskId(text: string): string {
  return text.trim().toUpperCase();
}

/** Null if one of the three values is missing. */
export function laneTarget(lane: {
  taskId: string;
  agentId: string;
  packetPath: string;
}): LaneTarget | null {
  const taskId = normalizeTaskId(lane.taskId);
  const agent = lane.agentId.trim();
  const packetPath = lane.packetPath.trim();
  if (!taskId || !agent || !packetPath) return null;
  return {
    taskId,
    agentId: safeAgentSlug(agent),
    laneId: laneControlId(taskId, agent),
    packetPath,
  };
}
