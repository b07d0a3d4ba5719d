/** What a run's record says, in the words of every page. */
import { isLiveStatus, type RunRecord } from "../../common/runs/runs.js";
import { countNoun } from "../lib/shortTexts.js";

const STATUS_LABELS: Readonly<Record<string, string>> = {
  queued: "Queued",
  running: "Running",
  stopping: "Stopping",
  failed: "Failed",
  killed: "Stopped",
  "unknown-after-quit": "Unknown after quit",
  "running-from-before": "Still running from before",
};

type EndFacts = Pick<RunRecord, "status" | "exitCode">;

export function runStatusLabel({ status, exitCode }: EndFacts): string {
  if (status === "exited") return exitCode === 0 ? "Process exited" : "Exit needs attention";
  return STATUS_LABELS[status] ?? "Status unknown";
}

export function runNeedsAttention({
  status,
  exitCode,
  waitMessage,
}: EndFacts & Pick<RunRecord, "waitMessage">): boolean {
  if (waitMessage) return true;
  return status === "exited" ? exitCode !== 0 : !isLiveStatus(status);
}

export type RunEndTone = "stopped" | "ended" | "attention";

export function runEndTone({ status, exitCode }: EndFacts): RunEndTone {
  if (status === "killed") return "stopped";
  return status === "exited" && exitCode === 0 ? "ended" : "attention";
}

/** No process, and nothing that one would have left. */
export function neverStarted(
  run: Pick<RunRecord, "pid" | "exitCode" | "logBytes"> & { tail: string | null },
): boolean {
  const { pid, exitCode, tail, logBytes } = run;
  return pid === null && exitCode === null && !tail?.trim() && !logBytes;
}

/** "89s", "1m 30s" */
export function runDurationText(
  { status, startedAt, endedAt }: Pick<RunRecord, "status" | "startedAt" | "endedAt">,
  now: number,
): string {
  // When the application was killed, nobody saw the end.
  if (!endedAt && !isLiveStatus(status)) return "—";
  const end = endedAt ? Date.parse(endedAt) : now;
  const seconds = Math.max(0, Math.round((end - Date.parse(startedAt)) / 1000));
  if (Number.isNaN(seconds)) return "—";
  return seconds < 90 ? `${seconds}s` : `${Math.floor(seconds / 60)}m ${seconds % 60}s`;
}

/** What the operator reads once a stop was taken on, until the run's own status tells more. */
export const STOP_ACCEPTED_NOTE = "Stop request accepted. Waiting for supervisor status.";

export function stopNoteText(run: Pick<RunRecord, "status" | "pid">, note: string): string {
  if (run.status !== "killed" || note !== STOP_ACCEPTED_NOTE) return note;
  return run.pid === null
    ? "Supervisor reports the queued run was cancelled before any process started."
    : "Supervisor reports the process stopped.";
}

export function unknownAfterQuitNote({
  status,
  endedAt,
}: Pick<RunRecord, "status" | "endedAt">): string | undefined {
  if (status !== "unknown-after-quit") return undefined;
  const time = endedAt ? new Date(endedAt).toLocaleString() : "an unrecorded time";
  return `This run was still live when Ostrand quit at ${time}. Nothing after that was observed, so no outcome is recorded.`;
}

/** Something of the run lives, or will. */
export function canStop({ status, leftProcesses }: Pick<RunRecord, "status" | "leftProcesses">) {
  return isLiveStatus(status) || leftProcesses !== undefined;
}

/** Names what the run started and what outlived its stop or its end. */
export function leftProcessesNote({
  status,
  leftProcesses,
}: Pick<RunRecord, "status" | "leftProcesses">): string | undefined {
  if (!leftProcesses) return undefined;
  const names = leftProcesses.map(({ name, pid }) => `${name} (pid ${pid})`).join(", ");
  return isLiveStatus(status)
    ? `Still running although it was stopped: ${names}. Press Stop again to try once more.`
    : `The agent left a process behind that still runs: ${names}.`;
}

export function leftoverRunsNotice(count: number): string {
  return `${countNoun(count, "run process", "run processes")} from a previous session may still be running.`;
}
