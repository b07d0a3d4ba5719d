import { readdir, rm, stat } from "node:fs/promises";
import path from "node:path";
import { isJsonObject, type JsonObject, membersOf, parseJson } from "../../common/lib/json.js";
import {
  isLiveStatus,
  RUN_STATUSES,
  RUN_WORDS_MAX_CHARS,
  type RunEventPayload,
  type RunRecord,
} from "../../common/runs/runs.js";
import { isCanonicalTaskId } from "../board/lanes/fields.js";
import { isMissing } from "../platform/heldFiles.js";
import { readRegularFile } from "../platform/regularFiles.js";
import { readsAsDate } from "../platform/times.js";
import { writeFileAtomic } from "../platform/wholeFiles.js";
import {
  assertBoardPathSafe,
  makeBoardFolder,
  requireStartedBoard,
} from "../record/boardPathSafety.js";
import { boardUsageKey, runHistoryFolder, runLogPath } from "./runFolders.js";
import { readRunLogTail } from "./runLogTail.js";

/**
 * Stores each run in a small file from its start on, so that runs are still listed after a restart.
 * Any program with access to the board can edit these files, so they prove nothing.
 */

const FILE_ENDING = ".run.json";
/** How many runs are kept and read. */
const RUN_HISTORY_RETENTION = 200;
const RECORDS_SHOWN = 50;
const FILE_BYTES_MAX = 100_000;
const TAIL_CHARS_MAX = 4000;
const REASON_CHARS_MAX = 2000;

const SAFE_RUN_ID = /^[A-Za-z0-9._-]{1,180}$/;

interface KeptRun {
  record: RunEventPayload;
  /** Null when there is no log. */
  logModifiedMs: number | null;
}

interface CachedBoard {
  folderModifiedMs: number;
  version: number;
  kept: KeptRun[];
}

const cache = new Map<string, CachedBoard>();
let version = 0;

/** Discards all cached results, because a run was saved or old logs were deleted. */
export function invalidateRunHistory(): void {
  version += 1;
}

/** Saves a run at its start or end. The files of `liveRunIds` are never deleted. */
export async function saveRun(
  record: RunRecord,
  liveRunIds: ReadonlySet<string> = new Set(),
): Promise<void> {
  const { runId, boardFolderPath } = record;
  if (!SAFE_RUN_ID.test(runId)) return;
  try {
    assertBoardPathSafe(boardFolderPath);
    // If the board was deleted meanwhile, it must not reappear as a folder with nothing but run
    // history.
    await requireStartedBoard(boardFolderPath);
    const folder = runHistoryFolder(boardFolderPath);
    await makeBoardFolder(boardFolderPath, folder);
    const run = { ...record, tail: record.tail.slice(-TAIL_CHARS_MAX) };
    await writeFileAtomic(
      path.join(folder, runId + FILE_ENDING),
      `${JSON.stringify({ version: 1, run })}\n`,
      { mode: 0o600 },
    );
    await pruneRunHistory(folder, liveRunIds);
  } finally {
    invalidateRunHistory();
  }
}

/** The newest stored runs of a board, latest start first. */
export async function readRunHistory(boardFolderPath: string): Promise<RunEventPayload[]> {
  if (!path.isAbsolute(boardFolderPath)) {
    throw new Error("Run history requires an absolute board path.");
  }
  assertBoardPathSafe(boardFolderPath);
  const now = Date.now();
  return (await readKeptRuns(boardFolderPath)).map(({ record, logModifiedMs }) => ({
    ...record,
    boardFolderPath,
    logPath: runLogPath(boardFolderPath, record.runId),
    lastWriteAgeSec: logModifiedMs === null ? null : Math.max(0, now - logModifiedMs) / 1000,
    observedAtMs: now,
  }));
}

async function readKeptRuns(boardFolderPath: string): Promise<KeptRun[]> {
  const key = boardUsageKey(boardFolderPath);
  const folder = runHistoryFolder(boardFolderPath);
  try {
    const folderModifiedMs = (await stat(folder)).mtimeMs;
    const cached = cache.get(key);
    if (cached?.folderModifiedMs === folderModifiedMs && cached.version === version) {
      return cached.kept;
    }
    // Read before the files, so that a save in the meantime makes this result outdated.
    const versionRead = version;
    const names = (await historyFileNames(folder)).reverse().slice(0, RUN_HISTORY_RETENTION);
    const runs = await Promise.all(
      names.map((name) => readHistoryFile(path.join(folder, name), boardFolderPath)),
    );
    const kept = runs.filter((run) => run !== undefined).slice(0, RECORDS_SHOWN);
    cache.set(key, { folderModifiedMs, version: versionRead, kept });
    return kept;
  } catch (error) {
    if (!isMissing(error)) throw error;
    cache.delete(key);
    return [];
  }
}

/**
 * The process id of a run's agent, as it was stored at the start. It means something only while a
 * process of this run has it.
 */
export async function recordedPid(boardFolderPath: string, runId: string): Promise<number | null> {
  const file = path.join(runHistoryFolder(boardFolderPath), runId + FILE_ENDING);
  const stored = parseJson(await readRegularFile(file, "utf8").catch(() => ""));
  const { pid } = membersOf(membersOf(stored).run);
  return isWhole(pid) ? pid : null;
}

/** The id of the board's newest run. Undefined if none was stored. */
export async function newestRunId(boardFolderPath: string): Promise<string | undefined> {
  const names = await historyFileNames(runHistoryFolder(boardFolderPath)).catch(() => []);
  return names.at(-1)?.slice(0, -FILE_ENDING.length);
}

/** Sorted by start, as run ids are. */
async function historyFileNames(folder: string): Promise<string[]> {
  return (await readdir(folder)).filter((name) => name.endsWith(FILE_ENDING)).sort();
}

async function pruneRunHistory(folder: string, liveRunIds: ReadonlySet<string>): Promise<void> {
  const names = await historyFileNames(folder).catch(() => []);
  const old = names
    .slice(0, -RUN_HISTORY_RETENTION)
    .filter((name) => !liveRunIds.has(name.slice(0, -FILE_ENDING.length)));
  await Promise.all(old.map((name) => rm(path.join(folder, name)).catch(() => {})));
}

async function readHistoryFile(
  file: string,
  boardFolderPath: string,
): Promise<KeptRun | undefined> {
  try {
    const entry = await stat(file);
    if (!entry.isFile() || entry.size > FILE_BYTES_MAX) return undefined;
    const stored = parseJson(await readRegularFile(file, "utf8"));
    if (!isJsonObject(stored) || stored.version !== 1 || !isJsonObject(stored.run))
      return undefined;
    const record = parseStoredRun(stored.run);
    if (!record || path.basename(file) !== record.runId + FILE_ENDING) return undefined;
    // The file was copied from another board.
    if (boardUsageKey(record.boardFolderPath) !== boardUsageKey(boardFolderPath)) return undefined;
    const log = await stat(record.logPath).catch(() => null);
    // The file was written at the start, before any output.
    const tail = record.endedAt === null ? await readRunLogTail(record.logPath) : record.tail;
    return {
      record: { ...record, tail, logBytes: log?.size ?? null },
      logModifiedMs: log?.mtimeMs ?? null,
    };
  } catch {
    return undefined;
  }
}

/**
 * Validates a stored run. The result never claims that a process is running, whatever the file
 * says.
 */
export function parseStoredRun(run: JsonObject): RunEventPayload | undefined {
  const { runId, taskId, agent, mode, tail, startedAt, endedAt, exitCode, boardFolderPath } = run;
  const stored = RUN_STATUSES.find((known) => known === run.status);
  if (stored === undefined) return undefined;
  if (typeof runId !== "string" || !SAFE_RUN_ID.test(runId)) return undefined;
  if (typeof taskId !== "string" || !isCanonicalTaskId(taskId)) return undefined;
  if (typeof agent !== "string" || typeof mode !== "string" || typeof tail !== "string") {
    return undefined;
  }
  if (typeof startedAt !== "string" || !readsAsDate(startedAt)) return undefined;
  if (endedAt !== null && (typeof endedAt !== "string" || !readsAsDate(endedAt))) return undefined;
  const canBeOpen = isLiveStatus(stored) || stored === "unknown-after-quit";
  if (endedAt === null ? !canBeOpen : isLiveStatus(stored)) return undefined;
  // The application was killed during the run, so its end wasn't seen.
  const status = endedAt === null ? "unknown-after-quit" : stored;
  if (exitCode !== null && !isWhole(exitCode)) return undefined;
  if (status === "exited" && exitCode !== 0) return undefined;
  if (status === "unknown-after-quit" && exitCode !== null) return undefined;
  if (typeof boardFolderPath !== "string") return undefined;
  const { dispatchId, workspace, childBytes, returnLane, failureReason, words } = run;
  return {
    runId,
    taskId,
    agent,
    mode,
    ...(typeof dispatchId === "string" && { dispatchId }),
    boardFolderPath,
    workspace: typeof workspace === "string" ? workspace : null,
    logPath: runLogPath(boardFolderPath, runId),
    logBytes: null,
    lastWriteAgeSec: null,
    observedAtMs: 0,
    childBytes: isWhole(childBytes) && childBytes >= 0 ? childBytes : null,
    pid: null,
    status,
    exitCode,
    startedAt,
    endedAt,
    returnLane: returnLane === "agent-direct" || returnLane === "log-fallback" ? returnLane : null,
    tail: tail.slice(-TAIL_CHARS_MAX),
    ...(typeof words === "string" && { words: words.slice(-RUN_WORDS_MAX_CHARS) }),
    waitMessage: null,
    failureReason:
      typeof failureReason === "string" && failureReason.trim()
        ? failureReason.slice(0, REASON_CHARS_MAX)
        : null,
    tempDir: null,
    ...(run.couldNotStart === true && { couldNotStart: true }),
    commitRefused: run.commitRefused === true,
    sandboxForbidden: run.sandboxForbidden === true,
    historical: true,
  };
}

function isWhole(value: unknown): value is number {
  return Number.isInteger(value);
}
