import type { RunRecord } from "../../common/runs/runs.js";
import { normalizeFolderPath } from "../board/normalizeFolderPath.js";
import { useRuns } from "./useRuns.js";

export type RunLane = Pick<RunRecord, "boardFolderPath" | "taskId" | "agent">;

/** Explains why a requested start is still waiting. On a busy computer that can take minutes. */
export function queuedRunWait(runs: readonly RunRecord[], lane: RunLane): string | null {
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

/** Like `queuedRunWait`, updated when the runs change. */
export function useQueuedRunWait(lane: RunLane): string | null {
  return useRuns((runs) => queuedRunWait(runs.records, lane));
}
