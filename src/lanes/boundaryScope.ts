/** Tells the operator's boundaries which projects an action on some tasks concerns. */
import { boardClient } from "../board/useBoard.js";
import { projectsStore } from "../project/projectsStore.js";
import { projectOfTask } from "./projectOfTask.js";

/** The projects that the tasks belong to, as far as they are known. */
export function projectIdsOf(taskIds: readonly string[]): string[] {
  const { folderPath: boardFolderPath, opsSnapshot: ops } = boardClient.getState();
  const projects = Object.values(projectsStore.getState().byId);
  const found = taskIds.map((task) => projectOfTask(projects, { boardFolderPath, ops }, task)?.id);
  return [...new Set(found.filter((id) => id !== undefined))];
}

export function boundaryScope([projectId, ...otherProjectIds]: readonly string[]) {
  const project = projectId && projectsStore.getState().get(projectId);
  return {
    projectId: projectId ?? null,
    projectLabel: project ? project.title : null,
    otherProjectIds,
  };
}
