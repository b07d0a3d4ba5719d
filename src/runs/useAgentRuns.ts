import { useCallback, useEffect, useRef, useState } from "react";
import { isLiveStatus, type RunRecord } from "../../common/runs/runs.js";
import { plainErrorText } from "../lib/errorTexts.js";
import { keepUnchanged } from "../lib/keepUnchanged.js";
import { reportEndedRuns } from "./endedRuns.js";
import {
  initialRunStoreState,
  mergeRunRecord,
  mergeRunRecords,
  type RunStoreState,
  runListPollMs,
} from "./runList.js";
import { onRunPushes, readRunList } from "./runPushes.js";

export interface AgentRuns {
  /** In no order, and of other boards too. */
  runRecords: readonly RunRecord[];
  /** The list was read at least once. */
  runListObserved: boolean;
  lastSnapshotAt: number | null;
  /** Why the last read failed. */
  error: string | null;
  /** Reads again at once. */
  refresh(): void;
}

/** The runs that a board's pages show, as they go on. */
export function useAgentRuns(folderPath: string | null | undefined): AgentRuns {
  const { refresh, ...shown } = useRunStore(folderPath, (_held, next) => next);
  const { records: runRecords, observed: runListObserved, lastSnapshotAt, error } = shown;
  return { runRecords, runListObserved, lastSnapshotAt, error, refresh };
}

/** `settle` says what a change comes to: where that is what was held, nothing is drawn anew. */
export function useRunStore(
  folderPath: string | null | undefined,
  settle: (held: RunStoreState, next: RunStoreState) => RunStoreState,
): RunStoreState & { refresh(): void } {
  const folder = folderPath ?? null;
  const [state, setState] = useState(() => initialRunStoreState(folder));
  const [refreshes, setRefreshes] = useState(0);
  const settleNow = useRef(settle);

  // biome-ignore lint/correctness/useExhaustiveDependencies: each refresh starts anew
  useEffect(() => {
    const change = (next: (held: RunStoreState) => Partial<RunStoreState>) =>
      setState((state) => {
        const held = state.folder === folder ? state : initialRunStoreState(folder);
        return settleNow.current(held, { ...held, ...next(held) });
      });
    return followRuns(folder, change);
  }, [folder, refreshes]);

  const shown = state.folder === folder ? state : initialRunStoreState(folder);
  const { records } = shown;
  useEffect(() => reportEndedRuns(records), [records]);

  const refresh = useCallback(() => setRefreshes((count) => count + 1), []);
  return { ...shown, refresh };
}

type Change = (next: (held: RunStoreState) => Partial<RunStoreState>) => void;

/** Reads the list every two seconds and takes in what is pushed meanwhile, until it is ended. */
function followRuns(folder: string | null, change: Change): () => void {
  if (!window.tavrin) {
    const error = "The desktop run bridge is unavailable.";
    change(() => ({ ...initialRunStoreState(folder), error }));
    return () => {};
  }
  let isOver = false;
  let isReading = false;

  const read = async () => {
    if (isReading) return;
    isReading = true;
    try {
      const answer = await readRunList(folder ?? undefined);
      if (isOver || !answer) return;
      const { runs, sequence, lastPushes } = answer;
      change(({ records }) => ({
        records: keepEnded(records, mergeRunRecords(runs, records, sequence, lastPushes)),
        observed: true,
        lastSnapshotAt: Date.now(),
        error: null,
      }));
    } catch (error) {
      if (isOver) return;
      change(() => ({ error: plainErrorText(error) || "Could not read agent runs." }));
    } finally {
      isReading = false;
    }
  };

  const endPushes = onRunPushes((pushed) =>
    change(({ records }) => ({ records: pushed.reduce(mergeRunRecord, records) })),
  );
  const timer = setInterval(read, runListPollMs);
  void read();
  return () => {
    isOver = true;
    clearInterval(timer);
    endPushes();
  };
}

/** A run that has ended stays the same object, though it was observed again. */
function keepEnded(held: readonly RunRecord[], next: readonly RunRecord[]): readonly RunRecord[] {
  const heldRuns = new Map(held.map((run) => [run.runId, run]));
  const runs = next.map((run) => {
    const known = heldRuns.get(run.runId);
    if (!known || isLiveStatus(run.status)) return run;
    const { observedAtMs, lastWriteAgeSec } = known;
    return keepUnchanged(known, { ...run, observedAtMs, lastWriteAgeSec }) === known ? known : run;
  });
  return runs.length === held.length && runs.every((run, at) => run === held[at]) ? held : runs;
}
