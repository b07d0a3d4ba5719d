import type { RunEventPayload, RunRecord, RunStartInput } from "../../common/runs/runs.js";
import type { ProgramResult } from "../platform/processes.js";
import { runTaskkill } from "../platform/processStops.js";
import { readCompletedRuns } from "./runHistory.js";
import { startRun } from "./runManager.js";
import {
  activeRuns,
  emitRun,
  finishedRuns,
  flushRunHistory,
  pendingAdmissions,
  queuedRuns,
  saveCorrectedRun,
  snapshotRun,
  startInputs,
  stopRequested,
} from "./runRecords.js";

/**
 * Cancels a start that waits, or asks a running agent to stop. Outside Windows the agent's own
 * process gets one polite signal and never a harder one; while it ignores that, it stays `running`.
 * True when a stop was requested or is under way; false when there is nothing to stop.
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
  const run = activeRuns.get(runId);
  if (!run) return false;
  // Its process has ended, and the system may have given the id to another one.
  if (stopRequested.has(runId) || run.record.status !== "running") return true;
  if (run.record.pid === null) return false;

  stopRequested.add(runId);
  if (platform !== "win32") {
    const sent = run.child.kill("SIGTERM");
    if (!sent) stopRequested.delete(runId);
    return sent;
  }
  const result = await taskkill(run.record.pid);
  if (result.end.kind === "exited" && result.end.code === 0) return true;
  if (taskkillReportsProcessGone(result)) {
    recordNaturalOutcomeAfterNoopStop(runId);
    return true;
  }
  stopRequested.delete(runId);
  throw new Error(`Could not stop the agent process: ${failureOf(result)}`);
}

function taskkillReportsProcessGone({ end, stderr }: ProgramResult): boolean {
  if (end.kind === "exited" && end.code === 0) return false;
  return (end.kind === "exited" && end.code === 128) || /not found/i.test(stderr.text);
}

function failureOf({ end, stderr }: ProgramResult): string {
  if (end.kind === "not-started") return end.error.message;
  if (end.kind === "time-limit") return "taskkill gave no answer.";
  return (
    stderr.text.trim() || `taskkill ended with code ${end.kind === "exited" ? end.code : "?"}.`
  );
}

/**
 * The agent had ended by itself while it was being stopped. Its exit may have come before or after
 * that answer, and the run may already be in the history.
 */
function recordNaturalOutcomeAfterNoopStop(runId: string): void {
  stopRequested.delete(runId);
  const record = activeRuns.get(runId)?.record;
  if (record) {
    if (correctOutcome(record)) emitRun(record);
    return;
  }
  const copy = finishedRuns.find((finished) => finished.runId === runId);
  if (copy && correctOutcome(copy)) {
    saveCorrectedRun(copy);
    emitRun(copy);
  }
}

function correctOutcome(record: RunRecord): boolean {
  if (record.status !== "killed" || record.exitCode === null) return false;
  record.status = record.exitCode === 0 ? "exited" : "failed";
  return true;
}

/** Starts a finished run again, through every gate of a first start. */
export async function retryRun(runId: string): Promise<RunEventPayload> {
  const input = startInputs.get(runId);
  if (!input) throw new Error(NOT_RETRYABLE);
  const active = activeRuns.get(runId);
  if (active && active.record.status !== "running") {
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

/** Every run of this process, of whatever board. */
export function listRuns(): RunEventPayload[] {
  const now = Date.now();
  const active = [...activeRuns.values()].map(({ record }) => record);
  return [...queuedRuns.values(), ...active, ...finishedRuns].map((record) =>
    snapshotRun(record, now),
  );
}

/** With a board: followed by the runs that its history remembers. */
export async function listRunsForBoard(boardFolderPath?: string): Promise<RunEventPayload[]> {
  if (!boardFolderPath) return listRuns();
  await flushRunHistory();
  const remembered = await readCompletedRuns(boardFolderPath);
  const own = listRuns();
  const ownIds = new Set(own.map(({ runId }) => runId));
  return [...own, ...remembered.filter(({ runId }) => !ownIds.has(runId))];
}
