import {
  findStarted,
  isSameProcess,
  type LiveProcess,
  readProcessTable,
  type TableEntry,
} from "../platform/processTable.js";

/**
 * Looks at what lives of everything that a run started. Rejects when the system gives no answer. On
 * Windows there is never anything to see.
 */
export type ProcessFinder = () => Promise<LiveProcess[]>;

/** `isFirst` knows the run's own process; what was found once is known from then on. */
export function runProcessFinder(
  runId: string,
  isFirst: (process: LiveProcess) => boolean,
): ProcessFinder {
  let seen: LiveProcess[] = [];
  return async () => {
    const table = (await readProcessTable()) ?? [];
    const isKnown = (process: LiveProcess) =>
      isFirst(process) || seen.some((known) => isSameProcess(known, process));
    seen = findStarted(table, runId, isKnown);
    return seen;
  };
}

/** What a run's temp folder tells of its process. A claim until the start mark proves it. */
export interface RecordedProcess {
  runId: string;
  pid: number;
  startMark?: string | undefined;
}

export function isRecorded({ pid, startMark }: RecordedProcess, process: LiveProcess): boolean {
  return process.pid === pid && process.startMark === startMark;
}

/** What lives of the run of an earlier start. A stranger that got the recorded id is no part of it. */
export function findRecordedRun(
  table: readonly TableEntry[],
  recorded: RecordedProcess,
): LiveProcess[] {
  return findStarted(table, recorded.runId, (process) => isRecorded(recorded, process));
}
