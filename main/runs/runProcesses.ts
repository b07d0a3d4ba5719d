import {
  findStarted,
  isSameProcess,
  type LiveProcess,
  readProcessTable,
  type TableEntry,
} from "../platform/processTable.js";

/**
 * Finds the running processes that belong to a run. Rejects when the system doesn't answer. On
 * Windows the result is always empty.
 */
export type ProcessFinder = () => Promise<LiveProcess[]>;

/** `isFirst` recognises the run's own process. Processes that were found once are remembered. */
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

/**
 * The process that a run's temporary folder names. Only the start mark proves that it is the same
 * one.
 */
export interface RecordedProcess {
  runId: string;
  /** Null when the application was killed before it could record the process. */
  pid: number | null;
  startMark?: string | undefined;
}

export function isRecordedProcess(
  { pid, startMark }: RecordedProcess,
  process: LiveProcess,
): boolean {
  return process.pid === pid && process.startMark === startMark;
}

/**
 * Finds the running processes of a run from an earlier session. Another process that got the
 * recorded id isn't included.
 */
export function findRecordedRun(
  table: readonly TableEntry[],
  recorded: RecordedProcess,
): LiveProcess[] {
  return findStarted(table, recorded.runId, (process) => isRecordedProcess(recorded, process));
}
