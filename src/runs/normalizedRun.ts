import { isLiveStatus, type RunRecord } from "../../common/runs/runs.js";
import { normalizeFolderPath } from "../board/boardFolder.js";

/** What the ledger reads of a supervised run. */
export type NormalizedRun = Pick<
  RunRecord,
  | "runId"
  | "taskId"
  | "agent"
  | "boardFolderPath"
  | "pid"
  | "status"
  | "exitCode"
  | "logPath"
  | "startedAt"
  | "endedAt"
  | "tail"
  | "waitMessage"
  | "failureReason"
  | "logBytes"
  | "lastWriteAgeSec"
  | "childBytes"
  | "observedAtMs"
>;

export function isRunAlive({ status }: NormalizedRun): boolean {
  return status !== "queued" && isLiveStatus(status);
}

/** The program ended with an error before it had printed anything. */
export function runDiedSilently({ status, childBytes, exitCode }: NormalizedRun): boolean {
  return !isLiveStatus(status) && childBytes === 0 && Boolean(exitCode);
}

/** The newest run of each task on this board; undefined while the runs or the board aren't known. */
export function latestRunByTask(
  runs: readonly RunRecord[] | null,
  boardFolder: string | null,
): ReadonlyMap<string, NormalizedRun> | undefined {
  if (!runs || !boardFolder) return undefined;
  const board = normalizeFolderPath(boardFolder);
  const latest = new Map<string, NormalizedRun>();
  for (const run of runs) {
    if (normalizeFolderPath(run.boardFolderPath) !== board) continue;
    const known = latest.get(run.taskId);
    if (!known || run.startedAt >= known.startedAt) latest.set(run.taskId, run);
  }
  return latest;
}
