import { randomBytes } from "node:crypto";
import { createKeyedQueue } from "../../common/lib/keyedQueue.js";
import type { RunEventPayload, RunRecord, RunStartInput } from "../../common/runs/runs.js";
import type { StartedProgram } from "../platform/processes.js";
import type { LiveProcess } from "../platform/processTable.js";
import { runLogPath } from "./runFolders.js";
import { saveRun } from "./runHistory.js";
import { observeRunLogFacts, type RunLog } from "./runLog.js";
import type { ProcessFinder } from "./runProcesses.js";

/**
 * The state of all runs in this session. After a restart, only their logs and the run history are
 * left.
 */

export interface StartedRun {
  record: RunRecord;
  findProcesses: ProcessFinder;
  /** A stop in progress. Further calls wait for the same one. */
  stop?: Promise<boolean> | undefined;
}

export interface ActiveRun extends StartedRun {
  child: StartedProgram;
  log: RunLog;
}

export interface UnwatchedRun extends StartedRun {
  /** The running processes when last checked. */
  living: readonly LiveProcess[];
  /** Its agent has ended, and its return is being taken. Further looks wait for the same. */
  ending?: Promise<void> | undefined;
}

/** Runs whose process has started and that haven't finished. */
export const activeRuns = new Map<string, ActiveRun>();
/**
 * Runs with living processes that nobody supervises: either the agent has outlived an earlier
 * session, or it has ended and left a process behind.
 */
export const unwatchedRuns = new Map<string, UnwatchedRun>();
/** Runs that are listed but not started yet. */
export const queuedRuns = new Map<string, RunRecord>();

function startedRuns(): RunRecord[] {
  return [...activeRuns.values(), ...unwatchedRuns.values()].map(({ record }) => record);
}

/** The folders in which runs work or are about to work. */
export function liveWorkspaces(): string[] {
  return [...queuedRuns.values(), ...startedRuns()].flatMap(({ workspace }) => workspace ?? []);
}

/** Logs that are still being written to or may be needed. */
export function liveLogPaths(): ReadonlySet<string> {
  return new Set(startedRuns().map(({ logPath }) => logPath));
}

/** Copies of their records, newest first. */
export const finishedRuns: RunRecord[] = [];
/** The input of each start, kept for a retry. */
export const startInputs = new Map<string, RunStartInput>();
/** Cancels a start that has no process yet. */
export const pendingAdmissions = new Map<string, AbortController>();
/** Runs whose log is being closed. Its size isn't shown, because it may still change. */
export const closingLogs = new Set<string>();

let closing = false;

/** Whether the application is quitting, so that no run may start. */
export function isClosing(): boolean {
  return closing;
}

export function refuseFurtherStarts(): void {
  closing = true;
}

const FINISHED_RING_MAX = 20;
const HISTORY_ERROR =
  "This run could not be saved to history. Keep its output before closing the app.";

export function publicRunInput(
  payload: Omit<RunStartInput, "workspace"> & { workspace?: string | null },
): RunStartInput {
  const { boardFolderPath, taskId, agent, mode, packetPath, handoffPath, workspace } = payload;
  return {
    boardFolderPath,
    taskId,
    agent,
    mode,
    packetPath,
    handoffPath,
    workspace: workspace ?? null,
  };
}

/** `newestId` is that of the board's run before. */
export function createRunRecord(
  input: RunStartInput,
  dispatchId?: string,
  newestId?: string,
): RunRecord {
  const { taskId, agent, mode, boardFolderPath, workspace } = input;
  const now = Date.now();
  const runId = [
    idStamp(now, newestId),
    randomBytes(3).toString("hex"),
    runLaneName(taskId, agent),
  ].join("-");
  return {
    runId,
    taskId,
    agent,
    mode,
    ...(dispatchId !== undefined && { dispatchId }),
    boardFolderPath,
    workspace: workspace || null,
    logPath: runLogPath(boardFolderPath, runId),
    logBytes: null,
    lastWriteAgeSec: null,
    observedAtMs: now,
    childBytes: null,
    pid: null,
    status: "running",
    exitCode: null,
    startedAt: new Date(now).toISOString(),
    endedAt: null,
    returnLane: null,
    tail: "",
    waitMessage: null,
    failureReason: null,
    tempDir: null,
  };
}

let newestStamp = 0;
/** Until then, all stamps are equally long. */
const STAMPS_END = 36 ** 8 - 1;

/** The beginning of a run's id. If the clock was set back, it goes on from the run before. */
function idStamp(now: number, newestId = ""): string {
  const stored = Number.parseInt(newestId, 36);
  const before = Math.max(newestStamp, stored < STAMPS_END ? stored : 0);
  newestStamp = Math.max(now, before + 1);
  return newestStamp.toString(36);
}

/** The end of a run's id, which names its lane. */
function runLaneName(taskId: string, agent: string): string {
  return `${taskId}-${agent.toLowerCase().replace(/[^a-z0-9]+/g, "-")}`;
}

export type RunEventSink = (event: RunEventPayload) => void;

let sink: RunEventSink = () => {};

/** Sets the only receiver for changes of runs. A later call replaces it. */
export function setRunEventSink(newSink: RunEventSink): void {
  sink = newSink;
}

export function emitRun(record: RunRecord): void {
  try {
    sink(snapshotRun(record));
  } catch {
    // An error in the receiver must not affect the run.
  }
}

export function snapshotRun(record: RunRecord, observedAtMs = Date.now()): RunEventPayload {
  return closingLogs.has(record.runId)
    ? { ...record, logBytes: null, lastWriteAgeSec: null, childBytes: null, observedAtMs }
    : { ...record, ...observeRunLogFacts(record.logPath, observedAtMs) };
}

/** Adds a finished run to the history and to the recent runs. Returns the stored copy. */
export function recordFinishedRun(record: RunRecord): RunRecord {
  const copy = { ...record };
  listAsFinished(copy);
  void saveRunToHistory(copy).then((saved) => {
    if (saved) return;
    record.historyError = HISTORY_ERROR;
    copy.historyError = HISTORY_ERROR;
    emitRun(record);
  });
  return copy;
}

export function listAsFinished(record: RunRecord): void {
  finishedRuns.unshift(record);
  finishedRuns.length = Math.min(finishedRuns.length, FINISHED_RING_MAX);
}

const pendingHistoryWrites = new Set<Promise<boolean>>();
/** Keeps the order, so that the record of a run's start can't overwrite that of its end. */
const historyWrites = createKeyedQueue();

export function saveRunToHistory(record: RunRecord): Promise<boolean> {
  const asOfNow = { ...record };
  const saving = historyWrites
    .run(record.runId, () => saveRun(asOfNow, new Set(startedRuns().map(({ runId }) => runId))))
    .then(
      () => true,
      () => false,
    );
  pendingHistoryWrites.add(saving);
  void saving.then(() => pendingHistoryWrites.delete(saving));
  return saving;
}

/** Resolves when every save that has begun is done. Never rejects. */
export async function flushRunHistory(): Promise<void> {
  await Promise.all(pendingHistoryWrites);
}
