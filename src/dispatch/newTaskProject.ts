import type { OpsSnapshot } from "../../common/board/opsSnapshot.js";
import { nameOnBoard } from "../agents/agentNames.js";
import { assigneeToAgent } from "../agents/assignee.js";
import type { PacketRecord } from "../board/packetRecord.js";
import { taskCreatedAt, taskObjective } from "../board/taskObjective.js";
import { taskOwner, taskProposer } from "../board/taskOwner.js";
import { laneTargetsForTask } from "../lanes/laneAssignments.js";
import type { NewProject } from "../project/newProject.js";

interface OpenBoard {
  folderPath: string | null;
  opsSnapshot: OpsSnapshot | null;
}

/**
 * The project of a task that is already on the board. It gets no source: where the agents work
 * follows from their copies, or from the default repository.
 */
export function projectForTask(
  packet: PacketRecord,
  { folderPath, opsSnapshot: ops }: OpenBoard,
): NewProject {
  const title = packet.title.trim() || packet.id;
  const askedAt = taskCreatedAt(packet);
  const proposer = taskProposer(packet, ops?.agents);
  return {
    title,
    ask: taskObjective(packet.bodyMarkdown) ?? title,
    ...(askedAt !== null && { askedAt }),
    ...(proposer && { proposer: nameOnBoard(proposer, ops?.agents) }),
    workflow: "build",
    agents: agentsOf(packet, ops),
    taskId: packet.id,
    ...(folderPath && { boardFolderPath: folderPath }),
  };
}

/** The agents that work on the task, or otherwise the one that its packet names. */
function agentsOf(packet: PacketRecord, ops: OpsSnapshot | null): string[] {
  const lanes = laneTargetsForTask(ops, packet.id, packet.filePath).map(({ agentId }) => agentId);
  const agents = ops?.agents ?? [];
  return lanes.length > 0 ? lanes : [assigneeToAgent(taskOwner(packet, agents), agents).agentId];
}
