import type { RunRecord } from "../../../common/runs/runs.js";

/** A run that ended successfully. */
export const runRecord = (runId: string, changes: Partial<RunRecord> = {}): RunRecord => ({
  runId,
  taskId: "TASK-0042",
  agent: "codex",
  mode: "execute",
  boardFolderPath: "C:\\Board\\",
  workspace: null,
  logPath: "/log",
  logBytes: null,
  lastWriteAgeSec: null,
  observedAtMs: 5000,
  childBytes: null,
  pid: null,
  status: "exited",
  exitCode: 0,
  startedAt: "2026-03-02T09:00:00.000Z",
  endedAt: null,
  returnLane: null,
  tail: "",
  waitMessage: null,
  failureReason: null,
  tempDir: null,
  ...changes,
});
