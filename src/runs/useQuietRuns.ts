import { useRef } from "react";
import type { RunRecord } from "../../common/runs/runs.js";
import type { SeenRuns } from "../board/ledger/useLedger.js";
import type { RunStoreState } from "./runList.js";
import { useRunStore } from "./useAgentRuns.js";

/**
 * The runs as lists of tasks need them. An agent that works pushes its record with every piece of
 * output; these lists show none of that, and aren't drawn anew for it.
 */
export function useQuietRuns(folderPath: string | null): SeenRuns {
  const { records, observed } = useRunStore(folderPath, settleQuietly);
  return { runRecords: records, runListObserved: observed };
}

function settleQuietly(held: RunStoreState, next: RunStoreState): RunStoreState {
  const records = keepQuiet(held.records, next.records);
  return records === held.records && next.observed === held.observed ? held : { ...next, records };
}

/** The same runs, as long as none of them changes its state, for who follows their output as well. */
export function useWithoutOutput(runs: readonly RunRecord[]): readonly RunRecord[] {
  const held = useRef(runs);
  held.current = keepQuiet(held.current, runs);
  return held.current;
}

/** The runs as they were held, but for those that changed their state. */
export function keepQuiet(
  held: readonly RunRecord[],
  next: readonly RunRecord[],
): readonly RunRecord[] {
  if (held === next) return held;
  const heldRuns = new Map(held.map((run) => [run.runId, run]));
  const runs = next.map((run) => {
    const known = heldRuns.get(run.runId);
    return known && stateOf(known) === stateOf(run) ? known : run;
  });
  // Each push moves its run to the end.
  const isSame =
    runs.length === held.length && runs.every((run) => heldRuns.get(run.runId) === run);
  return isSame ? held : runs;
}

function stateOf(run: RunRecord): string {
  const { status, exitCode, workspace, startedAt, endedAt, waitMessage, failureReason } = run;
  const hasWritten = Boolean(run.childBytes);
  return JSON.stringify([
    [status, exitCode, hasWritten, workspace],
    [startedAt, endedAt, waitMessage, failureReason],
  ]);
}
