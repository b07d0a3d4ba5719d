import { laneControlId, safeAgentSlug } from "../../common/board/lanes.js";
import { nameOnOpenBoard } from "../agents/agentNames.js";

/** The lane that an act of the operator is addressed to. */
export interface LaneTarget {
  taskId: string;
  /** In the form in which lanes are compared. */
  agentId: string;
  laneId: string;
  /** The packet that the act applies to. */
  packetPath: string;
}

/** Names it where a task has several. */
export function laneLabel({ agentId, taskId }: Pick<LaneTarget, "agentId" | "taskId">): string {
  return `run · ${nameOnOpenBoard(agentId)}::${taskId}`;
}

export function normalizeTaskId(text: string): string {
  return text.trim().toUpperCase();
}

/** Null when one of the three is missing. */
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
