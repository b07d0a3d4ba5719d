import { normalizeFolderPath } from "../board/normalizeFolderPath.js";
import type { ProjectRecord } from "./projectRecord.js";

/**
 * The ids of the project's tasks, in upper case: the one it was made for, and those of its agents.
 */
export function tasksOfProject({
  taskId,
  crewStatus = [],
}: Pick<ProjectRecord, "taskId" | "crewStatus">): string[] {
  const ids = [taskId, ...crewStatus.map((lane) => lane.taskId)];
  return [...new Set(ids.map((id) => id?.trim().toUpperCase() ?? ""))].filter((id) => id !== "");
}

/** The newest task, which has the highest number. */
export function latestTaskOf(project: Pick<ProjectRecord, "taskId" | "crewStatus">) {
  const byNumber = (a: string, b: string) => a.localeCompare(b, "en", { numeric: true });
  return tasksOfProject(project).sort(byNumber).at(-1);
}

type BoardOfProject = Pick<ProjectRecord, "boardFolderPath" | "formerBoardFolderPath">;

/**
 * Whether the project belongs to the open board. This matters because each board numbers its tasks
 * from 1. Older projects don't name a board and belong to all of them.
 */
export function isOfBoard(
  { boardFolderPath, formerBoardFolderPath }: BoardOfProject,
  openBoard: string | null,
): boolean {
  if (formerBoardFolderPath) return false;
  return (
    !boardFolderPath ||
    normalizeFolderPath(boardFolderPath) === normalizeFolderPath(openBoard ?? "")
  );
}

/** What the operator reads where a project's own board isn't the open one. */
export function otherBoardText({ boardFolderPath, formerBoardFolderPath }: BoardOfProject): string {
  return formerBoardFolderPath
    ? `This task is on another board, which is no longer in ${formerBoardFolderPath}.`
    : `This task is on another board: ${boardFolderPath}.`;
}
