import { useMemo } from "react";
import { useStore } from "zustand";
import { useBoard } from "../board/useBoard.js";
import { projectsStore } from "../project/projectsStore.js";
import { projectOfTask } from "./projectTasks.js";
import { ownFolder } from "./startPlace.js";

/**
 * The folder that the operator attached to the task's project. Its agents work there, and not in
 * the default repository.
 */
export function useProjectFolder(taskId: string | null): string | null {
  const boardFolderPath = useBoard((board) => board.folderPath);
  const ops = useBoard((board) => board.opsSnapshot);
  const projects = useStore(projectsStore, (store) => store.byId);
  return useMemo(() => {
    const known = Object.values(projects);
    return taskId && ownFolder(projectOfTask(known, { boardFolderPath, ops }, taskId));
  }, [taskId, boardFolderPath, ops, projects]);
}
