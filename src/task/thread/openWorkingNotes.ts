import type { PacketRecord } from "../../board/packetRecord.js";
import { boardClient } from "../../board/useBoard.js";
import { projectForTask } from "../../dispatch/newTaskProject.js";
import { projectOfTask } from "../../lanes/projectOfTask.js";
import { projectsStore } from "../../project/projectsStore.js";
import { reportLogProblem } from "./logProblem.js";
import { startMissionLog } from "./missionLog.js";

/**
 * Returns the address of a task's project. Each task has one; it is created when it is first
 * opened.
 */
export function openWorkingNotes(packet: PacketRecord): string {
  const board = boardClient.getState();
  const { list, create } = projectsStore.getState();
  const place = { boardFolderPath: board.folderPath, ops: board.opsSnapshot };
  const known = projectOfTask(list(), place, packet.id);
  if (known) return `/project/${known.id}`;
  const project = create(projectForTask(packet, board));
  void startMissionLog(project).then((post) => reportLogProblem(project.id, post));
  return `/project/${project.id}`;
}
