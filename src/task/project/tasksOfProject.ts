import { normalizeFolderPath } from "../../board/boardFolder.js";
import type { ProjectRecord } from "./projectRecord.js";

/** The tasks that are a project's own, in upper case: the one it was made for, and those of its agents. */
export function tasksOfProject({
  taskId,
  crewStatus = [],
}: Pick<ProjectRecord, "taskId" | "crewStatus">): string[] {
  const ids = [taskId, ...crewStatus.map((lane) => lane.taskId)];
  return [...new Set(ids.map((id) => id?.trim().toUpperCase() ?? ""))].filter((id) => id !== "");
}

/** The one that was made last. */
export function latestTaskOf(project: Pick<ProjectRecord, "taskId" | "crewStatus">) {
  const byNumber = (a: string, b: string) => a.localeCompare(b, "en", { numeric: true });
  return tasksOfProject(project).sort(byNumber).at(-1);
}

/** Every board counts its tasks from 1. A project of earlier days names no board and counts on all. */
export function isOfBoard(
  { boardFolderPath }: Pick<ProjectRecord, "boardFolderPath">,
  openBoard: string | null,
): boolean {
  return (
    !boardFolderPath ||
    normalizeFolderPath(boardFolderPath) === normalizeFolderPath(openBoard ?? "")
  );
}
