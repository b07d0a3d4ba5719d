import type { Dirent } from "node:fs";
import { lstat, mkdir, readdir, rm, stat } from "node:fs/promises";
import path from "node:path";
import { isJsonObject, parseJson } from "../../../common/lib/json.js";
import { PRODUCT_NAME } from "../../../common/product.js";
import type { RunTempFolder, RunTempSweepResult } from "../../../common/runs/leftovers.js";
import type { RunRecord } from "../../../common/runs/runs.js";
import { isProcessAlive, ownBootedAtMs, sameBootInstant } from "../../platform/processFacts.js";
import {
  processStartMark,
  readProcessTable,
  type TableEntry,
} from "../../platform/processTable.js";
import { readRegularFile } from "../../platform/regularFiles.js";
import { isOwnFolder, makeClosedFolder, userFolder } from "../../platform/userFolders.js";
import { writeFileAtomic } from "../../platform/wholeFiles.js";
import { takeLeftReturn } from "../returns/lateReturns.js";
import { parseStoredRun } from "../runHistory.js";
import { findRecordedRun } from "../runProcesses.js";

/**
 * Every run has a temporary folder with a marker file that names its owner and its process. With
 * this marker, a later session can prove which leftover processes are its own.
 */

/** The command line with which a run's process was started. */
export interface RecordedLaunch {
  file: string;
  args: string[];
  /** On Windows, exactly as the process table shows it; elsewhere null. */
  commandLine: string | null;
}

interface RunTempMarker {
  v: 1;
  runId: string;
  /** The application's process and its start time, because process ids are reused. */
  ownerPid: number;
  ownerBootedAtMs: number;
  /**
   * This mark and the child's are present where the system provides them, see `processStartMark`.
   */
  ownerStartMark?: string;
  createdAt: string;
  childPid?: number;
  childRecordedAt?: string;
  childStartMark?: string;
  launch?: RecordedLaunch;
  /** The run's record before or at its start, or at its end. */
  run?: RunRecord;
}

const RUN_TEMP_MARKER = ".cv-run.json";

/** How long a running process with the recorded id is assumed to be the owner. */
const OWNER_ALIVE_GRACE_MS = 24 * 60 * 60 * 1000;

interface SweepOptions {
  now?: number;
  graceMs?: number;
  /** Whether to measure the size of the folders. Default: yes. */
  measure?: boolean;
}

interface RunTempSweepPlan {
  root: string;
  entries: (RunTempFolder & { wouldRemove: boolean })[];
}

const ROOT_NAME = "runs";

/**
 * The folders of all runs. They lie in the application's own folder, because in the system's folder
 * for temporary files another account could replace an agent's instructions.
 */
export function tempRoot(base = dataFolder()): string {
  return path.join(base, ROOT_NAME);
}

function dataFolder(): string {
  return userFolder("data", PRODUCT_NAME);
}

/** None if another account could have made them. */
export async function runTempDirs(base?: string): Promise<string[]> {
  const root = tempRoot(base);
  if (!isOwnFolder(root)) return [];
  const names = (await readFolder(root)).map(({ name }) => path.join(root, name));
  return names.filter(isOwnFolder);
}

/** Records the run before its process exists, so that a crash right after the start can't hide it. */
export async function createRunTempDir(run: RunRecord, base = dataFolder()): Promise<string> {
  const segment = safeSegment(run.runId);
  const folder = path.join(makeClosedFolder(base, ROOT_NAME), segment);
  await mkdir(folder, { mode: 0o700 });
  await writeMarker(folder, {
    v: 1,
    runId: segment,
    ownerPid: process.pid,
    ownerBootedAtMs: ownBootedAtMs(),
    ownerStartMark: await processStartMark(process.pid),
    createdAt: new Date().toISOString(),
    run,
  });
  return folder;
}

/** False when the process couldn't be recorded. */
export async function registerRunChild(
  run: RunRecord,
  launch: RecordedLaunch | null,
  base?: string,
): Promise<boolean> {
  const { runId, pid: childPid } = run;
  if (!isPid(childPid)) return false;
  const changes = {
    childPid,
    childRecordedAt: new Date().toISOString(),
    childStartMark: await processStartMark(childPid),
    ...(isRecordedLaunch(launch) && { launch }),
    run,
  };
  return await changeMarker(runId, changes, base);
}

/**
 * Records the end of a run that left processes behind, so that a later session knows whose they
 * are.
 */
export async function registerRunEnd(run: RunRecord): Promise<boolean> {
  return await changeMarker(run.runId, { run });
}

async function changeMarker(
  runId: string,
  changes: Partial<RunTempMarker>,
  base?: string,
): Promise<boolean> {
  try {
    const root = tempRoot(base);
    const folder = path.join(root, safeSegment(runId));
    const marker = isOwnFolder(root) && isOwnFolder(folder) && (await readMarker(folder));
    if (!marker) return false;
    await writeMarker(folder, { ...marker, ...changes });
    return true;
  } catch {
    return false;
  }
}

/** True when the folder is gone. Otherwise the next clean-up removes it. */
export async function removeRunTempDir(runId: string, base?: string): Promise<boolean> {
  try {
    await rm(path.join(tempRoot(base), safeSegment(runId)), { recursive: true, force: true });
    return true;
  } catch {
    return false;
  }
}

/** Determines which folders a clean-up would remove. The survey shows the same plan. */
export async function planRunTempSweep(
  base?: string,
  { now = Date.now(), graceMs = OWNER_ALIVE_GRACE_MS, measure = true }: SweepOptions = {},
): Promise<RunTempSweepPlan> {
  const folders = await runTempDirs(base);
  const table = folders.length > 0 ? await readProcessTable().catch(() => null) : null;
  const entries: RunTempSweepPlan["entries"] = [];
  for (const folder of folders) {
    const marker = await readMarker(folder);
    const modified = await stat(folder).catch(() => undefined);
    const ageMs = modified ? now - modified.mtimeMs : 0;
    const livingPid = marker && livingPidOf(marker, table, ageMs < graceMs);
    entries.push({
      path: folder,
      runId: marker?.runId ?? null,
      ownerPid: marker?.ownerPid ?? null,
      ...judgeTempFolder(marker, livingPid, ageMs, graceMs),
      removed: false,
      sizeBytes: measure ? await dirSizeBytes(folder) : null,
    });
  }
  return { root: tempRoot(base), entries };
}

/** Removes the folders that the plan names, once the returns in them were taken. */
export async function sweepRunTempDirs(
  base?: string,
  options?: SweepOptions,
): Promise<RunTempSweepResult> {
  const { root, entries } = await planRunTempSweep(base, options);
  const result: RunTempSweepResult = { root, removed: [], skipped: [], reclaimedBytes: 0 };
  for (const { wouldRemove, ...entry } of entries) {
    if (!wouldRemove) {
      result.skipped.push(entry);
      continue;
    }
    const run = (await readMarker(entry.path))?.run;
    if (run && !(await takeLeftReturn({ ...run, tempDir: entry.path }))) {
      const reason = `${entry.reason}; its agent's return can't be written into the task yet`;
      result.skipped.push({ ...entry, reason });
      continue;
    }
    try {
      await rm(entry.path, { recursive: true, force: true });
      result.removed.push({ ...entry, removed: true });
      result.reclaimedBytes += entry.sizeBytes ?? 0;
    } catch (error) {
      result.skipped.push({ ...entry, reason: `${entry.reason}; removal failed: ${error}` });
    }
  }
  return result;
}

/**
 * The id of a living process of the run. Without a process table, this can only be guessed for a
 * recent run.
 */
function livingPidOf(
  marker: RunTempMarker,
  table: readonly TableEntry[] | null,
  isRecent: boolean,
): number | undefined {
  const { runId, childPid: pid = null, childStartMark: startMark } = marker;
  if (table) return findRecordedRun(table, { runId, pid, startMark })[0]?.pid;
  return pid !== null && isRecent && isProcessAlive(pid) ? pid : undefined;
}

/** The first rule that applies decides. */
function judgeTempFolder(
  marker: RunTempMarker | undefined,
  livingPid: number | undefined,
  ageMs: number,
  graceMs: number,
): { wouldRemove: boolean; reason: string } {
  const remove = (reason: string) => ({ wouldRemove: true, reason });
  const spare = (reason: string) => ({ wouldRemove: false, reason });
  const hours = Math.round(ageMs / 3_600_000);
  const minutes = Math.round(ageMs / 60_000);
  const graceHours = Math.round(graceMs / 3_600_000);

  if (!marker) {
    return ageMs >= graceMs
      ? remove(`no readable marker, ${hours}h old (grace ${graceHours}h)`)
      : spare(`no readable marker but only ${minutes}m old — a run may be creating it right now`);
  }
  const { ownerPid, ownerBootedAtMs } = marker;
  const bootedAtMs = ownBootedAtMs();
  if (ownerPid === process.pid && sameBootInstant(ownerBootedAtMs, bootedAtMs)) {
    return spare("owned by this running Ostrand instance");
  }
  // The agent still needs its files here, and the marker proves that it belongs to a run.
  if (livingPid !== undefined) {
    return spare(`agent pid ${livingPid} is still running (${minutes}m old)`);
  }
  if (ownerPid === process.pid) {
    return remove(
      `owner pid ${ownerPid} is this process from a previous boot (recorded boot ${ownerBootedAtMs}, current ${bootedAtMs})`,
    );
  }
  if (!isProcessAlive(ownerPid)) return remove(`owner pid ${ownerPid} is gone`);
  return ageMs >= graceMs
    ? remove(
        `owner pid ${ownerPid} is alive but the directory is ${hours}h old — past the ${graceHours}h reuse grace`,
      )
    : spare(
        `owner pid ${ownerPid} is still alive (${minutes}m old) — may be another Ostrand instance`,
      );
}

/** Converts a run id to a folder name that can't lead out of the parent folder. */
function safeSegment(runId: string): string {
  const segment = runId.trim();
  if (segment === "" || segment.length > 200) {
    throw new Error("run temp dir: runId must be a short non-empty string");
  }
  if (!/^[A-Za-z0-9._-]+$/.test(segment) || segment === "." || segment === "..") {
    throw new Error(`run temp dir: runId ${JSON.stringify(segment)} is not a safe path segment`);
  }
  return segment;
}

function isRecordedLaunch(value: unknown): value is RecordedLaunch {
  return (
    isJsonObject(value) &&
    typeof value.file === "string" &&
    Array.isArray(value.args) &&
    value.args.every((arg) => typeof arg === "string") &&
    (value.commandLine === null || typeof value.commandLine === "string")
  );
}

async function writeMarker(folder: string, marker: RunTempMarker): Promise<void> {
  await writeFileAtomic(path.join(folder, RUN_TEMP_MARKER), JSON.stringify(marker), {
    mode: 0o600,
  });
}

export async function readMarker(folder: string): Promise<RunTempMarker | undefined> {
  const text = await readRegularFile(path.join(folder, RUN_TEMP_MARKER), "utf8").catch(() => "");
  return parseMarker(parseJson(text));
}

function parseMarker(value: unknown): RunTempMarker | undefined {
  if (!isJsonObject(value)) return undefined;
  const { v, runId, ownerPid, ownerBootedAtMs, ownerStartMark, createdAt } = value;
  const { childPid, childRecordedAt, childStartMark, launch, run } = value;
  if (v !== 1 || typeof runId !== "string" || runId === "" || !isPid(ownerPid)) return undefined;
  if (typeof ownerBootedAtMs !== "number" || typeof createdAt !== "string") return undefined;
  return {
    v,
    runId,
    ownerPid,
    ownerBootedAtMs,
    createdAt,
    ...(typeof ownerStartMark === "string" && { ownerStartMark }),
    ...(isPid(childPid) && { childPid }),
    ...(typeof childRecordedAt === "string" && { childRecordedAt }),
    ...(typeof childStartMark === "string" && { childStartMark }),
    ...(isRecordedLaunch(launch) && { launch }),
    ...(isJsonObject(run) && { run: parseStoredRun(run) }),
  };
}

function isPid(value: unknown): value is number {
  return typeof value === "number" && Number.isInteger(value) && value > 0;
}

async function readFolder(folder: string): Promise<Dirent[]> {
  return await readdir(folder, { withFileTypes: true }).catch(() => []);
}

/**
 * With more entries than this, the size is only a minimum, so that a clean-up doesn't take too
 * long.
 */
const SIZE_ENTRIES_MAX = 5000;

export async function dirSizeBytes(folder: string, budget = SIZE_ENTRIES_MAX): Promise<number> {
  let counted = 0;
  const measure = async (current: string): Promise<number> => {
    if (counted > budget) return 0;
    let bytes = 0;
    for (const entry of await readFolder(current)) {
      if (counted > budget) break;
      counted += 1;
      const child = path.join(current, entry.name);
      if (entry.isDirectory()) bytes += await measure(child);
      else
        bytes += await lstat(child).then(
          ({ size }) => size,
          () => 0,
        );
    }
    return bytes;
  };
  return await measure(folder);
}
