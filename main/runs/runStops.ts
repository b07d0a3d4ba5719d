import { isLiveStatus, type RunRecord } from "../../common/runs/runs.js";
import { stopProcesses } from "../platform/processStops.js";
import type { LiveProcess } from "../platform/processTable.js";
import { emitRun, type StartedRun } from "./runRecords.js";

/** Answers false when there was nothing to end, and rejects while something still lives. */
type RunEnder = (run: StartedRun) => Promise<boolean>;

/**
 * Stops a run that has a process. Until nothing that it started lives it reads "stopping", and its lane
 * takes no other start. Each further stop tries again.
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
    // It had ended by itself, and that is its outcome.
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

/** Names in the run's record what lives on. */
export function showLeftProcesses(record: RunRecord, living: readonly LiveProcess[]): void {
  const known = record.leftProcesses?.map(({ pid }) => pid).join();
  if (known === living.map(({ pid }) => pid).join()) return;
  record.leftProcesses = living.map(({ pid, name }) => ({ pid, name }));
  emitRun(record);
}
