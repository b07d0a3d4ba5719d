/** Texts about a run that all pages use. */
import type { Stage } from "../../common/board/standing.js";
import { isLiveStatus, type RunRecord } from "../../common/runs/runs.js";
import { countNoun } from "../lib/shortTexts.js";
import { durationText } from "../lib/times.js";
import { type RunState, runStates } from "./runStates.js";

type ShownState = Pick<RunState, "label" | "mark" | "tone">;

/** How a run's state is shown. If the data is outdated, the text says "Last seen". */
export function shownRunState(
  { status, waitMessage, returnLane }: Pick<RunRecord, "status" | "waitMessage" | "returnLane">,
  fresh = true,
): ShownState {
  const { label, mark, tone } = runStates[status];
  if (!fresh) return { label: `Last seen: ${label}`, mark: "waiting", tone: "neutral" };
  // A check would read as if the agent had brought its work back.
  const hasNoReturn = status === "exited" && !returnLane;
  return {
    label,
    mark: hasNoReturn ? "caution" : mark,
    tone: waitMessage ? "pending" : tone,
  };
}

/** A run that went wrong matters until its lane goes on. `stage` is that of the lane, if known. */
export function runNeedsAttention(
  { status, waitMessage }: Pick<RunRecord, "status" | "waitMessage">,
  stage?: Stage,
): boolean {
  const isOpen = stage === undefined || stage === "ended";
  return (runStates[status].needsAttention && isOpen) || Boolean(waitMessage);
}

/** There was no process, and nothing that one would have left behind. */
export function neverStarted(
  run: Pick<RunRecord, "pid" | "exitCode" | "logBytes" | "couldNotStart"> & {
    tail: string | null;
  },
): boolean {
  const { pid, exitCode, tail, logBytes, couldNotStart = false } = run;
  return couldNotStart || (pid === null && exitCode === null && !tail?.trim() && !logBytes);
}

export function runDurationText(
  { status, startedAt, endedAt }: Pick<RunRecord, "status" | "startedAt" | "endedAt">,
  now: number,
): string {
  // The app was killed during the run, so nobody knows when it ended.
  if (!endedAt && !isLiveStatus(status)) return "—";
  const end = endedAt ? Date.parse(endedAt) : now;
  return durationText(end - Date.parse(startedAt));
}

/** Shown after a request to stop was accepted, until the run's status changes. */
const STOP_ACCEPTED_NOTE = "Stop request accepted. Waiting for supervisor status.";

/** For a run that was live, or had only left something running, when the stop was requested. */
export function stopAcceptedNote({ status }: Pick<RunRecord, "status">): string {
  return isLiveStatus(status) ? STOP_ACCEPTED_NOTE : "What the agent had left running was ended.";
}

export function stopNoteText(run: Pick<RunRecord, "status" | "pid">, note: string): string {
  if (note !== STOP_ACCEPTED_NOTE || isLiveStatus(run.status)) return note;
  if (run.status !== "killed") return "The agent had already ended by itself.";
  return run.pid === null
    ? "Supervisor reports the queued run was cancelled before any process started."
    : "Supervisor reports the process stopped.";
}

export function unknownAfterQuitNote({
  status,
  endedAt,
  returnLane,
}: Pick<RunRecord, "status" | "endedAt" | "returnLane">): string | undefined {
  if (status !== "unknown-after-quit" || returnLane) return undefined;
  return endedAt
    ? `This run was still live when Ostrand quit at ${new Date(endedAt).toLocaleString()}. Nothing after that was observed, so no outcome is recorded.`
    : "This run was still live when Ostrand closed, and nobody saw how it ended. No outcome is recorded.";
}

/** Whether any process of the run is still active, or will be. */
export function canStop({ status, leftProcesses }: Pick<RunRecord, "status" | "leftProcesses">) {
  return isLiveStatus(status) || leftProcesses !== undefined;
}

/** The button's label. It also covers processes that the agent left behind. */
export function stopLabel({ status }: Pick<RunRecord, "status">): string {
  return isLiveStatus(status) ? "Stop" : "End it";
}

/** Names the processes that are still running after the run was stopped or ended. */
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
