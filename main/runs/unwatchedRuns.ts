import { isLiveStatus, type RunRecord } from "../../common/runs/runs.js";
import { isProcessAlive } from "../platform/processFacts.js";
import { isOwnerAlive, type OwnChildRecord, ownProcessFinder } from "./ownChildren.js";
import { readRunLogTail } from "./runLogTail.js";
import {
  activeRuns,
  emitRun,
  listAsFinished,
  recordFinishedRun,
  type UnwatchedRun,
  unwatchedRuns,
} from "./runRecords.js";
import { showLeftProcesses, stopStartedRun } from "./runStops.js";
import { registerRunEnd, removeRunTempDir } from "./runTempLifecycle.js";

const LOOK_EVERY_MS = 2000;
/** What an agent started may need a moment to notice its end. */
const FAREWELL_MS = 2000;

let timer: NodeJS.Timeout | undefined;

function watch(run: UnwatchedRun): void {
  unwatchedRuns.set(run.record.runId, run);
  timer ??= setInterval(() => void lookAtUnwatchedRuns(), LOOK_EVERY_MS).unref();
}

/** An agent has ended and left something behind. When that stays, the run names it. */
export function watchWhatIsLeft(run: UnwatchedRun): void {
  watch(run);
  void registerRunEnd(run.record);
}

/** Until it is known what lives of earlier runs, no lane is free. */
let earlierRuns: Promise<void> = Promise.resolve();

/**
 * Takes up the runs of earlier starts of which something lives. One whose agent was at work then reads
 * "running-from-before", and its lane is taken.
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
      const { runId, pid, run } = child;
      if (!run || activeRuns.has(runId) || unwatchedRuns.has(runId)) return;
      if (await isOwnerAlive(child)) return;
      const findProcesses = finderFor(child);
      const living = await findProcesses().catch(() =>
        // Without a process table nothing says that somebody else got its id since.
        isProcessAlive(pid) ? [{ pid, ppid: 0, startMark: "", name: run.agent }] : [],
      );
      if (living.length === 0) return;
      const { historical: _, ...known } = run;
      const status = run.status === "unknown-after-quit" ? "running-from-before" : run.status;
      const tail = run.tail || (await readRunLogTail(run.logPath));
      const record: RunRecord = { ...known, pid, status, tail };
      watch({ record, findProcesses, living });
      emitRun(record);
    }),
  );
}

/** Notices what has ended by itself. The process table is read only when something has. */
export async function lookAtUnwatchedRuns(): Promise<void> {
  await earlierRuns;
  await Promise.all(
    [...unwatchedRuns.values()].map(async (run) => {
      if (run.stop) return;
      if (!run.living.every(({ pid }) => isProcessAlive(pid))) {
        run.living = await run.findProcesses().catch(() => run.living);
      }
      if (run.stop) return;
      if (run.living.length === 0) letGo(run);
      else if (hasEndedForLong(run)) showLeftProcesses(run.record, run.living);
    }),
  );
}

function hasEndedForLong({ record: { endedAt, status } }: UnwatchedRun): boolean {
  return !isLiveStatus(status) && Date.now() - Date.parse(endedAt ?? "") >= FAREWELL_MS;
}

export async function stopUnwatchedRun(run: UnwatchedRun): Promise<boolean> {
  await stopStartedRun(run);
  letGo(run);
  return true;
}

/** Nothing of it lives any more. */
function letGo({ record }: UnwatchedRun): void {
  if (!unwatchedRuns.delete(record.runId)) return;
  if (unwatchedRuns.size === 0) {
    clearInterval(timer);
    timer = undefined;
  }
  delete record.leftProcesses;
  if (record.status === "stopping") {
    record.status = "killed";
    record.endedAt = new Date().toISOString();
    recordFinishedRun(record);
  } else if (record.status === "running-from-before") {
    record.status = "unknown-after-quit";
    listAsFinished(record);
  }
  emitRun(record);
  void removeRunTempDir(record.runId);
}
