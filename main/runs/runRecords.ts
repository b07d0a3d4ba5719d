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
 * What the supervisor knows of its runs, for the life of the application. After a restart only
 * their logs and the run history are left.
 */

export interface StartedRun {
  record: RunRecord;
  findProcesses: ProcessFinder;
  /** The stop that is under way. Who asks again meanwhile waits for the same one. */
  stop?: Promise<boolean> | undefined;
}

export interface ActiveRun extends StartedRun {
  child: StartedProgram;
  log: RunLog;
}

export interface UnwatchedRun extends StartedRun {
  /** As of the last look. */
  living: readonly LiveProcess[];
}

/** Spawned and not yet finished. */
export const activeRuns = new Map<string, ActiveRun>();
/**
 * Something of them lives and nobody supervises it: the agent outlived an earlier start of the
 * application, or it has ended and left a process behind.
 */
export const unwatchedRuns = new Map<string, UnwatchedRun>();
/** Visible and not yet spawned. */
export const queuedRuns = new Map<string, RunRecord>();

function startedRuns(): RunRecord[] {
  return [...activeRuns.values(), ...unwatchedRuns.values()].map(({ record }) => record);
}

/** The folders that runs work in, or are about to. */
export function liveWorkspaces(): string[] {
  return [...queuedRuns.values(), ...startedRuns()].flatMap(({ workspace }) => workspace ?? []);
}

/** Their logs are still being written, or will be looked for. */
export function liveLogPaths(): ReadonlySet<string> {
  return new Set(startedRuns().map(({ logPath }) => logPath));
}

/** Copies, newest first. */
export const finishedRuns: RunRecord[] = [];
/** For a retry. */
export const startInputs = new Map<string, RunStartInput>();
/** Cancels a start that has no process yet. */
export const pendingAdmissions = new Map<string, AbortController>();
/** The log's figures may still change, so none are shown. */
export const closingLogs = new Set<string>();

let closing = false;

/** The accounting of a quit has begun: no run starts from here on. */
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

export function createRunRecord(input: RunStartInput): RunRecord {
  const { taskId, agent, mode, boardFolderPath, workspace } = input;
  const now = Date.now();
  const runId = [now.toString(36), randomBytes(3).toString("hex"), runLaneName(taskId, agent)].join(
    "-",
  );
  return {
    runId,
    taskId,
    agent,
    mode,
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

/** How a run id ends: it names the run's lane. */
function runLaneName(taskId: string, agent: string): string {
  return `${taskId}-${agent.toLowerCase().replace(/[^a-z0-9]+/g, "-")}`;
}

export type RunEventSink = (event: RunEventPayload) => void;

let sink: RunEventSink = () => {};

/** The one receiver of every change of every run. A later call replaces it. */
export function setRunEventSink(newSink: RunEventSink): void {
  sink = newSink;
}

export function emitRun(record: RunRecord): void {
  try {
    sink(snapshotRun(record));
  } catch {
    // Whoever watches can't disturb a run.
  }
}

export function snapshotRun(record: RunRecord, observedAtMs = Date.now()): RunEventPayload {
  return closingLogs.has(record.runId)
    ? { ...record, logBytes: null, lastWriteAgeSec: null, childBytes: null, observedAtMs }
    : { ...record, ...observeRunLogFacts(record.logPath, observedAtMs) };
}

/** A run has ended: it goes into the history and among the recent ones. Answers the copy there. */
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
/** A run's end must not be overtaken by its start. */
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

/** Settles when every save to run history that has begun is done. Never rejects. */
export async function flushRunHistory(): Promise<void> {
  await Promise.all(pendingHistoryWrites);
}
