import type { OpsSnapshot } from "../../common/board/opsSnapshot.js";
import { repositoryBesideCopy } from "../../common/repository/copyPlaces.js";
import { assigneeToAgent } from "../agents/assignee.js";
import type { PacketRecord } from "../board/packetRecord.js";
import { taskObjective } from "../board/taskObjective.js";
import { laneTargetsForTask } from "../lanes/laneAssignments.js";
import { trustedDispatchPin } from "../lanes/verifyState.js";
import { readDefaultRepoPath } from "../lib/workSettings.js";
import type { NewProject } from "../project/newProject.js";

interface OpenBoard {
  folderPath: string | null;
  opsSnapshot: OpsSnapshot | null;
}

/** The project of a task that is already on the board. */
export function projectForTask(
  packet: PacketRecord,
  { folderPath, opsSnapshot: ops }: OpenBoard,
): NewProject {
  const agents = agentsOf(packet, ops);
  const repository = repositoryOf(packet, ops, agents);
  const title = packet.title.trim() || packet.id;
  return {
    title,
    ask: taskObjective(packet.bodyMarkdown) ?? title,
    workflow: "build",
    agents,
    taskId: packet.id,
    ...(folderPath && { boardFolderPath: folderPath }),
    ...(repository && { source: { kind: "repo", target: repository } }),
  };
}

/** The agents that work on the task, or otherwise the one that its packet names. */
function agentsOf({ id, filePath, owner }: PacketRecord, ops: OpsSnapshot | null): string[] {
  const lanes = laneTargetsForTask(ops, id, filePath).map(({ agentId }) => agentId);
  return lanes.length > 0 ? lanes : [assigneeToAgent(owner, ops?.agents ?? []).agentId];
}

/** The repository that the task's agents have copies of. A new task uses the default repository. */
function repositoryOf(
  { id }: PacketRecord,
  ops: OpsSnapshot | null,
  agents: readonly string[],
): string | null {
  for (const agent of agents) {
    const pin = trustedDispatchPin(ops, id, agent);
    const repository = pin.ok && repositoryBesideCopy(pin.workspacePath);
    if (repository) return repository;
  }
  return readDefaultRepoPath();
}
