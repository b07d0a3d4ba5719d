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
