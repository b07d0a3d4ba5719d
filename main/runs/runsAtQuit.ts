import { errorMessageOf } from "../../common/lib/errorMessage.js";
import { isLiveStatus, type RunEventPayload, type RunRecord } from "../../common/runs/runs.js";
import { pause, waitWhile } from "../platform/heldFiles.js";
import { appendToRegularFile } from "../platform/regularFiles.js";
import { stopRun } from "./runControls.js";
import { supervisorNote } from "./runLog.js";
import { CANCELLED_BEFORE_START } from "./runManager.js";
import {
  type ActiveRun,
  activeRuns,
  flushRunHistory,
  pendingAdmissions,
  queuedRuns,
  refuseFurtherStarts,
  saveRunToHistory,
  snapshotRun,
  unwatchedRuns,
} from "./runRecords.js";

/**
 * Longer than the wait for remaining output, so that a run that has just ended can still be
 * recorded.
 */
const QUIT_EXIT_WAIT_MS = 5000;
const QUIT_NOTE_WAIT_MS = 1000;

interface StopOutcome {
  stopped: string[];
  /** Runs that were asked to stop and are still active at the deadline. */
  unconfirmed: string[];
  failed: { runId: string; error: string }[];
}

interface QuitAccounting {
  unknownAfterQuit: string[];
  cancelledQueued: string[];
  exitObserved: string[];
}

/**
 * The runs that quitting would affect. Closing the last window and the taskbar also depend on this
 * list.
 */
export function listLiveRuns(): RunEventPayload[] {
  const now = Date.now();
  const queued = [...queuedRuns.values()].filter(({ runId }) => !isCancelled(runId));
  const running = [...activeRuns.values(), ...unwatchedRuns.values()]
    .map(({ record }) => record)
    .filter(({ status }) => isLiveStatus(status));
  return [...queued, ...running].map((record) => snapshotRun(record, now));
}

/** Stops every live run, and waits for their records. Never rejects. */
export async function stopLiveRuns(timeoutMs = 5000): Promise<StopOutcome> {
  const asked = listLiveRuns().map(({ runId }) => runId);
  const failed: StopOutcome["failed"] = [];
  await Promise.all(
    asked.map((runId) =>
      stopRun(runId).catch((error) => failed.push({ runId, error: errorMessageOf(error) })),
    ),
  );
  const isFailed = (runId: string) => failed.some((failure) => failure.runId === runId);
  const isPresent = (runId: string) =>
    !isFailed(runId) &&
    [activeRuns, unwatchedRuns, queuedRuns, pendingAdmissions].some((runs) => runs.has(runId));
  await waitWhile(() => asked.some(isPresent), timeoutMs);
  const unconfirmed = asked.filter(isPresent);
  const stopped = asked.filter((runId) => !isPresent(runId) && !isFailed(runId));
  await flushRunHistory();
  return { stopped, unconfirmed, failed };
}

/**
 * Completes the records of all runs when the application quits. Waiting starts are cancelled, runs
 * that are about to end are recorded normally, and the others are marked as still running. No run
 * can start after this was called. Never rejects.
 */
export async function recordLiveRunsAtQuit({
  waitMs = QUIT_EXIT_WAIT_MS,
} = {}): Promise<QuitAccounting> {
  refuseFurtherStarts();
  const cancelledQueued = [...queuedRuns.keys()].filter((runId) => !isCancelled(runId));
  for (const admission of pendingAdmissions.values()) admission.abort();

  const settling = () =>
    [...activeRuns.values()].filter(isSettling).map(({ record }) => record.runId);
  const settlingNow = settling();
  await waitWhile(() => settling().length > 0 || pendingAdmissions.size > 0, waitMs);
  const exitObserved = settlingNow.filter((runId) => !activeRuns.has(runId));

  const quitTime = new Date().toISOString();
  const running = [...activeRuns.values()].filter(({ record }) => isLiveStatus(record.status));
  for (const run of running) await recordAsUnknown(run, quitTime);
  for (const record of queuedRuns.values()) await recordAsCancelled(record, quitTime);
  await flushRunHistory();
  const unknownAfterQuit = running.map(({ record }) => record.runId);
  return { unknownAfterQuit, cancelledQueued, exitObserved };
}

/** Whether the run is about to be recorded as ended. A run that resists being stopped isn't. */
function isSettling({ record: { status, leftProcesses }, stop }: ActiveRun): boolean {
  return status === "stopping" ? stop !== undefined || !leftProcesses : !isLiveStatus(status);
}

function isCancelled(runId: string): boolean {
  return pendingAdmissions.get(runId)?.signal.aborted === true;
}

async function recordAsUnknown({ record, log }: ActiveRun, quitTime: string): Promise<void> {
  await saveRunToHistory({
    ...record,
    status: "unknown-after-quit",
    exitCode: null,
    endedAt: quitTime,
    waitMessage: null,
    failureReason: null,
    tempDir: null,
  });
  const note = supervisorNote(
    `[Ostrand quit at ${quitTime} while this run was live; its outcome was not observed]`,
  );
  const noted = log.note(note);
  // Later output of the agent is lost, as the operator was told.
  void log.close();
  // If the log doesn't answer in time, the note was probably written, and a second attempt could
  // duplicate it.
  const written = await Promise.race([noted, pause(QUIT_NOTE_WAIT_MS).then(() => true)]);
  if (!written) await appendToRegularFile(record.logPath, note).catch(() => {});
}

/**
 * Writes the same record as an ordinary cancellation, for a start that couldn't finish it in time.
 */
async function recordAsCancelled(record: RunRecord, quitTime: string): Promise<void> {
  await saveRunToHistory({
    ...record,
    status: "killed",
    pid: null,
    exitCode: null,
    endedAt: quitTime,
    waitMessage: null,
    failureReason: CANCELLED_BEFORE_START,
    tempDir: null,
  });
}
