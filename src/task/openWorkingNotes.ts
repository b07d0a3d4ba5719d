import type { OpsSnapshot } from "../../common/board/opsSnapshot.js";
import { repositoryBesideCopy } from "../../common/repository/copyPlaces.js";
import { assigneeToAgent } from "../agents/assignee.js";
import type { PacketRecord } from "../board/packetRecord.js";
import { taskObjective } from "../board/taskObjective.js";
import { boardClient } from "../board/useBoard.js";
import { projectOfTask } from "../dispatch/projectTasks.js";
import { laneTargetsForTask } from "../lanes/laneAssignments.js";
import { trustedDispatchPin } from "../lanes/verifyState.js";
import { readDefaultRepoPath } from "../lib/workSettings.js";
import { projectsStore } from "../project/projectsStore.js";
import { startMissionLog } from "./missionLog.js";
import { reportLogProblem } from "./thread/logProblem.js";

/**
 * Returns the address of a task's project. Each task has one; it is created when it is first
 * opened.
 */
export function openWorkingNotes(packet: PacketRecord): string {
  const { folderPath, opsSnapshot: ops } = boardClient.getState();
  const { list, create } = projectsStore.getState();
  const known = projectOfTask(list(), { boardFolderPath: folderPath, ops }, packet.id);
  if (known) return `/project/${known.id}`;

  const agents = agentsOf(packet, ops);
  const repository = repositoryOf(packet, ops, agents);
  const title = packet.title.trim() || packet.id;
  const project = create({
    title,
    ask: taskObjective(packet.bodyMarkdown) ?? title,
    workflow: "build",
    agents,
    taskId: packet.id,
    ...(folderPath && { boardFolderPath: folderPath }),
    ...(repository && { source: { kind: "repo", target: repository } }),
  });
  void startMissionLog(project).then((post) => reportLogProblem(project.id, post));
  return `/project/${project.id}`;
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
