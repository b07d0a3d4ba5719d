import type { RunRecord } from "../../common/runs.js";
import { normalizeFolderPath } from "../board/boardFolder.js";

/** Why a start that was asked for still waits: on a busy machine that can be minutes. */
export function queuedRunWait(
  runs: readonly RunRecord[],
  lane: Pick<RunRecord, "boardFolderPath" | "taskId" | "agent">,
): string | null {
  const board = normalizeFolderPath(lane.boardFolderPath);
  const run = runs.findLast(
    ({ status, boardFolderPath, taskId, agent }) =>
      status === "queued" &&
      taskId === lane.taskId &&
      agent === lane.agent &&
      normalizeFolderPath(boardFolderPath) === board,
  );
  return run?.waitMessage ?? null;
}
