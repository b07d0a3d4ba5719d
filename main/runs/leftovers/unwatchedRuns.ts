import { isLiveStatus, type RunRecord, type RunStatus } from "../../../common/runs/runs.js";
import { isProcessAlive } from "../../platform/processFacts.js";
import { type LiveProcess, readProcessTable } from "../../platform/processTable.js";
import { takeLeftReturn } from "../returns/lateReturns.js";
import { boardUsageKey } from "../runFolders.js";
import { readRunHistory, recordedPid } from "../runHistory.js";
import { readRunLogTail } from "../runLogTail.js";
import { runProcessFinder } from "../runProcesses.js";
import {
  activeRuns,
  emitRun,
  listAsFinished,
  recordFinishedRun,
  type UnwatchedRun,
  unwatchedRuns,
} from "../runRecords.js";
import { showLeftProcesses, stopStartedRun } from "../runStops.js";
import { isOwnerAlive, type OwnChildRecord, ownProcessFinder } from "./ownChildren.js";
import { registerRunEnd, removeRunTempDir } from "./runTempLifecycle.js";

const LOOK_EVERY_MS = 2000;
/** Descendants of an agent may need a moment to notice that it has ended. */
const FAREWELL_MS = 2000;

let timer: NodeJS.Timeout | undefined;

function watch(run: UnwatchedRun): void {
  unwatchedRuns.set(run.record.runId, run);
  timer ??= setInterval(() => void lookAtUnwatchedRuns(), LOOK_EVERY_MS).unref();
}

/**
 * Tracks processes that an agent left behind when it ended. If they stay, the run's record lists
 * them.
 */
export function watchWhatIsLeft(run: UnwatchedRun): void {
  watch(run);
  void registerRunEnd(run.record);
}

/** No lane counts as free until the runs of earlier sessions were checked. */
let earlierRuns: Promise<void> = Promise.resolve();

/**
 * Restores runs of earlier sessions that still have living processes. If the agent itself is still
 * working, the run gets the status "running-from-before" and blocks its lane.
 */
export function takeUpEarlierRuns(
  recorded: Promise<readonly OwnChildRecord[]>,
  finderFor = ownProcessFinder,
): Promise<void> {
  earlierRuns = takeUp(recorded, finderFor);
  return earlierRuns;
}

async function takeUp(
  recorded: Promise<readonly OwnChildRecord[]>,
  finderFor: typeof ownProcessFinder,
): Promise<void> {
  await Promise.all(
    (await recorded).map(async (child) => {
      const { runId, pid, run, tempDir } = child;
      if (!run || activeRuns.has(runId) || unwatchedRuns.has(runId)) return;
      if (await isOwnerAlive(child)) return;
      const findProcesses = finderFor(child);
      const living = await findProcesses().catch(() =>
        // Without a process table, a process with the recorded id is assumed to be the same one.
        pid !== null && isProcessAlive(pid)
          ? [{ pid, ppid: 0, startMark: "", name: run.agent }]
          : [],
      );
      const [first] = living;
      const { historical: _, ...known } = run;
      const record: RunRecord = { ...known, pid: pid ?? first?.pid ?? null, tempDir };
      if (hasAgent(record, living)) record.status = statusAlive(run);
      else await takeLeftReturn(record);
      if (!first) return;
      record.tail ||= await readRunLogTail(run.logPath);
      watch({ record, findProcesses, living });
      emitRun(record);
    }),
  );
}

/** An agent whose end was seen has only left something behind. */
function statusAlive({ status }: RunRecord): RunStatus {
  return status === "unknown-after-quit" ? "running-from-before" : status;
}

/** A run is over with its first process, whatever that one left behind. */
function hasAgent(record: RunRecord, living: readonly LiveProcess[]): boolean {
  return living.some(({ pid }) => pid === record.pid);
}

const searchedBoards = new Map<string, Promise<void>>();

/** The first listing of a board's runs waits for those that are still alive. */
export function takeUpRunsOfListedBoard(boardFolderPath: string): Promise<void> {
  const key = boardUsageKey(boardFolderPath);
  const search = searchedBoards.get(key) ?? takeUpFromHistory(boardFolderPath, () => true);
  searchedBoards.set(key, search);
  return search;
}

/** The same before each start, for runs whose end wasn't seen. Others can't occupy a lane. */
export function takeUpUnendedRuns(boardFolderPath: string): Promise<void> {
  return takeUpFromHistory(boardFolderPath, ({ status }) => status === "unknown-after-quit");
}

/**
 * Restores runs of a board that no marker names: the disk was full, its folder was deleted, or
 * another start of the application with other settings supervises them. The board's history names
 * the run, and its processes carry the run's id.
 */
async function takeUpFromHistory(
  boardFolderPath: string,
  isMeant: (run: RunRecord) => boolean,
): Promise<void> {
  await earlierRuns;
  const isOpen = (run: RunRecord) =>
    isMeant(run) && !activeRuns.has(run.runId) && !unwatchedRuns.has(run.runId);
  const open = (await readRunHistory(boardFolderPath).catch(() => [])).filter(isOpen);
  if (open.length === 0) return;
  const table = (await readProcessTable().catch(() => null)) ?? [];
  const labels = new Set(table.map(({ label }) => label));
  await Promise.all(
    open.map(async ({ historical: _, ...run }) => {
      if (!labels.has(run.runId)) return;
      const findProcesses = runProcessFinder(run.runId, () => false);
      const living = await findProcesses().catch(() => []);
      const [first] = living;
      if (!first) return;
      const pid = await recordedPid(boardFolderPath, run.runId);
      const record: RunRecord = { ...run, pid: pid ?? first.pid };
      if (hasAgent(record, living)) record.status = statusAlive(run);
      if (!isOpen(run)) return;
      watch({ record, findProcesses, living });
      emitRun(record);
    }),
  );
}

/** Notices processes that have ended by themselves. The process table is read only if one has. */
export async function lookAtUnwatchedRuns(): Promise<void> {
  await earlierRuns;
  await Promise.all(
    [...unwatchedRuns.values()].map(async (run) => {
      if (run.stop) return;
      if (!run.living.every(({ pid }) => isProcessAlive(pid))) {
        run.living = await run.findProcesses().catch(() => run.living);
      }
      if (run.stop) return;
      if (run.living.length === 0) await letGo(run);
      else if (isAgentGone(run)) await endOnce(run, () => endFromBefore(run));
      else if (hasEndedForLong(run)) showLeftProcesses(run.record, run.living);
    }),
  );
}

function isAgentGone({ record, living }: UnwatchedRun): boolean {
  return record.status === "running-from-before" && !hasAgent(record, living);
}

/** What the agent left behind goes on. */
async function endFromBefore({ record }: UnwatchedRun): Promise<void> {
  await takeLeftReturn(record);
  showAsEnded(record);
}

/** Nobody saw how the agent ended. */
function showAsEnded(record: RunRecord): void {
  record.status = "unknown-after-quit";
  listAsFinished(record);
  emitRun(record);
}

function hasEndedForLong({ record: { endedAt, startedAt, status } }: UnwatchedRun): boolean {
  return !isLiveStatus(status) && Date.now() - Date.parse(endedAt ?? startedAt) >= FAREWELL_MS;
}

export async function stopUnwatchedRun(run: UnwatchedRun): Promise<boolean> {
  await stopStartedRun(run);
  await run.ending;
  await letGo(run);
  return true;
}

/** None of the run's processes is alive any more. */
function letGo(run: UnwatchedRun): Promise<void> {
  return endOnce(run, async () => {
    const { record } = run;
    const isTaken = await takeLeftReturn(record);
    delete record.leftProcesses;
    if (record.status === "stopping") {
      record.status = "killed";
      record.endedAt = new Date().toISOString();
      recordFinishedRun(record);
    }
    if (record.status === "running-from-before") showAsEnded(record);
    else emitRun(record);
    // The next look tries again.
    if (!isTaken || !unwatchedRuns.delete(record.runId)) return;
    if (unwatchedRuns.size === 0) {
      clearInterval(timer);
      timer = undefined;
    }
    await removeRunTempDir(record.runId);
  });
}

/** The lane of a run from before is free only when its agent's return is in the task. */
function endOnce(run: UnwatchedRun, end: () => Promise<void>): Promise<void> {
  run.ending ??= end().finally(() => {
    run.ending = undefined;
  });
  return run.ending;
}
