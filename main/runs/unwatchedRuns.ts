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
 * Restores runs of earlier sessions that still have living processes. If the agent itself was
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
      const { runId, pid, run } = child;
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
      if (!first) return;
      const { historical: _, ...known } = run;
      const status = run.status === "unknown-after-quit" ? "running-from-before" : run.status;
      const tail = run.tail || (await readRunLogTail(run.logPath));
      const record: RunRecord = { ...known, pid: pid ?? first.pid, status, tail };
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

/** None of the run's processes is alive any more. */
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
