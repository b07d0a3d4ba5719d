import { isLiveStatus, type RunEventPayload, type RunStartInput } from "../../common/runs/runs.js";
import { waitWhile } from "../platform/heldFiles.js";
import type { ProgramResult } from "../platform/processes.js";
import { isProcessAlive } from "../platform/processFacts.js";
import { runTaskkill } from "../platform/processStops.js";
import { stopUnwatchedRun, takeUpRunsOfListedBoard } from "./leftovers/unwatchedRuns.js";
import { readRunHistory } from "./runHistory.js";
import { startRun } from "./runManager.js";
import {
  activeRuns,
  finishedRuns,
  flushRunHistory,
  pendingAdmissions,
  queuedRuns,
  snapshotRun,
  startInputs,
  unwatchedRuns,
} from "./runRecords.js";
import { stopStartedRun } from "./runStops.js";

/** How long the end of a process may take after it was stopped. */
const END_TIME_MS = 2000;

/**
 * Cancels a waiting run, or ends everything that a run started, and answers when it is gone. False
 * when there was nothing to stop. Rejects while any process is still alive.
 */
export async function stopRun(
  runId: string,
  { platform = process.platform, taskkill = runTaskkill } = {},
): Promise<boolean> {
  const admission = pendingAdmissions.get(runId);
  if (admission) {
    admission.abort();
    return true;
  }
  const unwatched = unwatchedRuns.get(runId);
  if (unwatched) return await stopUnwatchedRun(unwatched);
  const run = activeRuns.get(runId);
  if (!run) return false;
  // The process has ended, and its id may belong to another one by now.
  if (!isLiveStatus(run.record.status)) return true;
  const { pid } = run.record;
  if (pid === null) return false;
  const end = platform === "win32" ? () => endWindowsTree(pid, taskkill) : undefined;
  await stopStartedRun(run, end);
  // The event that reports its end follows shortly.
  await waitWhile(() => run.record.status === "stopping", END_TIME_MS);
  return true;
}

async function endWindowsTree(pid: number, taskkill: typeof runTaskkill): Promise<boolean> {
  const result = await taskkill(pid);
  if (result.end.kind === "exited" && result.end.code === 0) return true;
  if (taskkillReportsProcessGone(result)) return false;
  // It also fails for a process that ended together with its parent. Its words are in the system's
  // language, but the ids in them aren't.
  const named = new Set([pid, ...(result.stderr.text.match(/\d+/g) ?? []).map(Number)]);
  // It also names the parent of each process, and this one is the agent's.
  named.delete(process.pid);
  const living = () => [...named].filter(isProcessAlive);
  await waitWhile(() => living().length > 0, END_TIME_MS);
  const left = living();
  if (left.length === 0) return true;
  throw new Error(
    `Could not stop the agent process: ${failureOf(result)} Still running: ${left.join(", ")}.`,
  );
}

/** When a process of the tree is missing but others were ended, the run was stopped. */
function taskkillReportsProcessGone({ end, stdout, stderr }: ProgramResult): boolean {
  if (end.kind === "exited" && end.code === 128) return true;
  return /not found/i.test(stderr.text) && stdout.text.trim() === "";
}

function failureOf({ end, stderr }: ProgramResult): string {
  if (end.kind === "not-started") return end.error.message;
  if (end.kind === "time-limit") return "taskkill gave no answer.";
  return (
    stderr.text.trim() || `taskkill ended with code ${end.kind === "exited" ? end.code : "?"}.`
  );
}

/** Starts a finished run again, with all checks of a first start. */
export async function retryRun(runId: string): Promise<RunEventPayload> {
  const input = startInputs.get(runId);
  if (!input) throw new Error(NOT_RETRYABLE);
  const active = activeRuns.get(runId);
  if (active && !isLiveStatus(active.record.status)) {
    throw new Error(
      "retry refused: this run has ended and Ostrand is still saving its last output. Try again in a moment.",
    );
  }
  if (active) throw new Error("retry refused: the run is still active — stop it first.");
  if (queuedRuns.has(runId) || pendingAdmissions.has(runId)) {
    throw new Error("retry refused: the run has not started yet — it is queued.");
  }
  return await startRun(input);
}

export const NOT_RETRYABLE =
  "retry refused: this run is not retryable from this session (no retained start input).";

export function retainedStartInput(runId: string): RunStartInput | undefined {
  return startInputs.get(runId);
}

/** Every run of this session, on any board. */
export function listRuns(): RunEventPayload[] {
  const now = Date.now();
  const started = [...activeRuns.values(), ...unwatchedRuns.values()].map(({ record }) => record);
  const finished = finishedRuns.filter(({ runId }) => !unwatchedRuns.has(runId));
  return [...queuedRuns.values(), ...started, ...finished].map((record) =>
    snapshotRun(record, now),
  );
}

/** With a board, the runs from its history are appended. */
export async function listRunsForBoard(boardFolderPath?: string): Promise<RunEventPayload[]> {
  if (!boardFolderPath) return listRuns();
  await takeUpRunsOfListedBoard(boardFolderPath);
  await flushRunHistory();
  const remembered = await readRunHistory(boardFolderPath);
  const own = listRuns();
  const ownIds = new Set(own.map(({ runId }) => runId));
  return [...own, ...remembered.filter(({ runId }) => !ownIds.has(runId))];
}
