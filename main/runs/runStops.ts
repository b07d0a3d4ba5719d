import { isLiveStatus, type RunRecord } from "../../common/runs/runs.js";
import { stopProcesses } from "../platform/processStops.js";
import type { LiveProcess } from "../platform/processTable.js";
import { emitRun, type StartedRun } from "./runRecords.js";

/** False when there was nothing to end. Rejects while any process is still alive. */
type RunEnder = (run: StartedRun) => Promise<boolean>;

/**
 * Stops a run that has a process. Its status is "stopping", and its lane stays blocked, until all
 * its processes have ended. Calling this again tries again.
 */
export function stopStartedRun(run: StartedRun, end: RunEnder = endProcesses): Promise<boolean> {
  run.stop ??= tryToStop(run, end).finally(() => {
    run.stop = undefined;
  });
  return run.stop;
}

async function tryToStop(run: StartedRun, end: RunEnder): Promise<boolean> {
  const { record } = run;
  const { status } = record;
  if (isLiveStatus(status)) {
    record.status = "stopping";
    emitRun(record);
  }
  try {
    // The run had already ended by itself, so it keeps that result.
    if (!(await end(run))) record.status = status;
    return true;
  } catch (error) {
    if (!record.leftProcesses) record.status = status;
    emitRun(record);
    throw error;
  }
}

async function endProcesses({ record, findProcesses }: StartedRun): Promise<boolean> {
  let foundAny = false;
  const left = await stopProcesses(async () => {
    const living = await findProcesses();
    foundAny ||= living.length > 0;
    return living;
  });
  if (left.length === 0) return foundAny;
  showLeftProcesses(record, left);
  const names = left.map(({ name, pid }) => `${name} (pid ${pid})`).join(", ");
  throw new Error(`Could not stop the agent process: still running: ${names}.`);
}

/** Lists the processes that are still alive in the run's record. */
export function showLeftProcesses(record: RunRecord, living: readonly LiveProcess[]): void {
  const known = record.leftProcesses?.map(({ pid }) => pid).join();
  if (known === living.map(({ pid }) => pid).join()) return;
  record.leftProcesses = living.map(({ pid, name }) => ({ pid, name }));
  emitRun(record);
}
