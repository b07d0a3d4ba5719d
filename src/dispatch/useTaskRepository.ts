import { useMemo } from "react";
import { useBoard } from "../board/useBoard.js";
import { projectOfTask } from "../lanes/projectOfTask.js";
import { getTavrinBridge } from "../lib/bridge.js";
import { useKeyedBridgeRead } from "../lib/useKeyedBridgeRead.js";
import { useDefaultRepoPath } from "../lib/workSettings.js";
import type { ProjectRecord, ProjectSource } from "../project/projectRecord.js";
import { isOnlyText } from "../project/projectSource.js";
import { useProjects } from "../project/projectsStore.js";
import { latestTaskOf } from "../project/tasksOfProject.js";
import { copiesOfTask, ownFolder, placeOfTask } from "./startPlace.js";

/**
 * The repository or folder that belongs to a task, in which this agent would work on it. Null if the
 * default repository counts.
 */
export function useTaskRepository(
  taskId: string | null,
  agentId: string | null | undefined,
): string | null {
  const boardFolderPath = useBoard((board) => board.folderPath);
  const ops = useBoard((board) => board.opsSnapshot);
  const projects = useProjects((store) => store.byId);
  const source = useMemo(() => {
    const known = Object.values(projects);
    return taskId && projectOfTask(known, { boardFolderPath, ops }, taskId)?.source;
  }, [taskId, boardFolderPath, ops, projects]);
  const copies = taskId && ops ? copiesOfTask(ops, { taskId, agentId: agentId ?? "" }) : null;
  const key = copies && JSON.stringify([copies, source]);
  const lane = JSON.stringify([boardFolderPath, taskId, agentId, source]);
  const { value } = useKeyedBridgeRead(
    key,
    async () => {
      const bridge = getTavrinBridge();
      const place =
        bridge && copies && (await placeOfTask(bridge, source ? { source } : {}, copies));
      return place?.folder ?? null;
    },
    // With another one in between, what the operator is setting up for this one would start anew.
    { identity: () => lane },
  );
  // Until it is known whether the agent has a copy, what the operator attached is the best answer.
  return value ?? ownFolder(source ? { source } : undefined);
}

/** The same, or else the repository that was chosen for the task or is the default. */
export function useWorkPlace(
  taskId: string | null,
  agentId: string | null | undefined,
): string | null {
  const boardFolderPath = useBoard((board) => board.folderPath);
  const own = useTaskRepository(taskId, agentId);
  const chosen = useDefaultRepoPath({ boardFolderPath, taskId });
  return own ?? chosen;
}

/**
 * What a project is about. Without a place of its own, it is the repository in which its agents work,
 * and they get attached texts there.
 */
export function useProjectSource(project: ProjectRecord | undefined): ProjectSource | undefined {
  const source = project?.source;
  const isPlace = source !== undefined && !isOnlyText(source);
  const taskId = (!isPlace && project && latestTaskOf(project)) || null;
  const target = useWorkPlace(taskId, project?.agents?.[0]);
  return useMemo(
    () => (!isPlace && (taskId || source) && target ? { kind: "repo", target } : source),
    [isPlace, source, taskId, target],
  );
}
