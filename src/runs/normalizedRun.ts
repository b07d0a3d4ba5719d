import type { RunRecord } from "../../common/runs.js";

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
  return status === "running";
}

/** The program ended with an error before it had printed anything. */
export function runDiedSilently({ status, childBytes, exitCode }: NormalizedRun): boolean {
  return status !== "running" && status !== "queued" && childBytes === 0 && Boolean(exitCode);
}
