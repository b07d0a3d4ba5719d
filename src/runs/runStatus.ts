/** What a run's record says, in the words of every page. */
import { isLiveStatus, type RunRecord } from "../../common/runs/runs.js";
import { countNoun } from "../lib/shortTexts.js";
import { type RunState, runStates } from "./runStates.js";

type ShownState = Pick<RunState, "label" | "mark" | "tone">;

/** How a run is shown. When the list wasn't read for a while, that speaks of the past. */
export function shownRunState(
  { status, waitMessage }: Pick<RunRecord, "status" | "waitMessage">,
  fresh = true,
): ShownState {
  const { label, mark, tone } = runStates[status];
  if (!fresh) return { label: `Last seen: ${label}`, mark: "waiting", tone: "neutral" };
  return { label, mark, tone: waitMessage ? "pending" : tone };
}

export function runNeedsAttention({
  status,
  waitMessage,
}: Pick<RunRecord, "status" | "waitMessage">): boolean {
  return runStates[status].needsAttention || Boolean(waitMessage);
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
  return endedAt
    ? `This run was still live when Ostrand quit at ${new Date(endedAt).toLocaleString()}. Nothing after that was observed, so no outcome is recorded.`
    : "This run was still live when Ostrand closed, and nobody saw how it ended. No outcome is recorded.";
}

/** Something of the run lives, or will. */
export function canStop({ status, leftProcesses }: Pick<RunRecord, "status" | "leftProcesses">) {
  return isLiveStatus(status) || leftProcesses !== undefined;
}

/** For what an agent left behind, too. */
export function stopLabel({ status }: Pick<RunRecord, "status">): string {
  return isLiveStatus(status) ? "Stop" : "End it";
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
