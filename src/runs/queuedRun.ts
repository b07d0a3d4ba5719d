import { useEffect, useState } from "react";
import type { RunRecord } from "../../common/runs/runs.js";
import { normalizeFolderPath } from "../board/boardFolder.js";
import { onRunPushes } from "./runPushes.js";

export type RunLane = Pick<RunRecord, "boardFolderPath" | "taskId" | "agent">;

/** Why a start that was asked for still waits: on a busy machine that can be minutes. */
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

/** The same, as it changes. Null asks for no lane. */
export function useQueuedRunWait(lane: RunLane | null): string | null {
  const [waits, setWaits] = useState<string | null>(null);
  const { boardFolderPath, taskId, agent } = lane ?? {};
  useEffect(() => {
    if (!boardFolderPath || !taskId || !agent) return;
    const endPushes = onRunPushes((runs) => {
      const reason = queuedRunWait(runs, { boardFolderPath, taskId, agent });
      if (reason) setWaits(reason);
    });
    return () => {
      endPushes();
      setWaits(null);
    };
  }, [boardFolderPath, taskId, agent]);
  return waits;
}
