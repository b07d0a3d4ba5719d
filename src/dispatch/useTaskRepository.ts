import { useMemo } from "react";
import { useStore } from "zustand";
import { useBoard } from "../board/useBoard.js";
import { projectOfTask } from "../lanes/projectTasks.js";
import { getTavrinBridge } from "../lib/bridge.js";
import { useKeyedBridgeRead } from "../lib/useKeyedBridgeRead.js";
import { projectsStore } from "../project/projectsStore.js";
import { earlierCopy, ownFolder, repositoryOfCopy } from "./startPlace.js";

/**
 * Where an agent will work on a task, if not in the default repository: in the one that its copy
 * belongs to, or in the folder that the operator attached to the task's project.
 */
export function useTaskRepository(
  taskId: string | null,
  agentId: string | null | undefined,
): string | null {
  const boardFolderPath = useBoard((board) => board.folderPath);
  const ops = useBoard((board) => board.opsSnapshot);
  const projects = useStore(projectsStore, (store) => store.byId);
  const copy = taskId && agentId && ops ? earlierCopy(ops, { taskId, agentId }) : undefined;
  const { value: repository } = useKeyedBridgeRead(copy, async (path) => {
    const bridge = getTavrinBridge();
    return bridge ? await repositoryOfCopy(bridge, path) : null;
  });
  const own = useMemo(() => {
    const known = Object.values(projects);
    return taskId && ownFolder(projectOfTask(known, { boardFolderPath, ops }, taskId));
  }, [taskId, boardFolderPath, ops, projects]);
  return repository ?? own;
}
