/*
 * Holds the runs of all boards from two sources: pushes, which go to the front as they arrive, and
 * a full read at mount and on each reload. The two run in separate effects, so a reload doesn't
 * interrupt the pushes. Records are checked for their shape on both paths, and a read that fails
 * or is partly unreadable sets an error text beside the runs that are held.
 */
import { useEffect, useState } from "react";
import type { RunRecord } from "../../common/runs/runs.js";
import { errorDetailText } from "../lib/messageTexts.js";
import { isRunRecordShape, mergeRunRecords } from "./runList.js";
import { runListTexts } from "./runListTexts.js";
import { onRunPushes, readRunList } from "./runPushes.js";

/**
 * Applied when pushes arrive: with 12 runs held, a push of a new one drops the last.
 */
const MAX_HELD = 12;

export interface ConsoleRuns {
  runs: readonly RunRecord[];
  /** Why the list is missing or not whole. */
  listError: string | null;
  /**
   * Reads the list again. The held runs stay until the answer is merged.
   */
  reload(): void;
}

/** The application's runs on all boards, with the one that changed last in front. */
export function useConsoleRuns(): ConsoleRuns {
  const [runs, setRuns] = useState<readonly RunRecord[]>([]);
  const [listError, setListError] = useState<string | null>(null);
  const [reloads, setReloads] = useState(0);

  useEffect(
    () =>
      onRunPushes((pushed) => {
        // The last push of a batch goes in front: a then b, with c and a held, gives b, a, c.
        const changed = pushed.filter(isRunRecordShape).toReversed();
        const ids = new Set(changed.map(({ runId }) => runId));
        setRuns((held) =>
          [...changed, ...held.filter(({ runId }) => !ids.has(runId))].slice(0, MAX_HELD),
        );
      }),
    [],
  );

  // biome-ignore lint/correctness/useExhaustiveDependencies: each reload reads the list again
  useEffect(() => {
    let outdated = false;
    const load = async () => {
      const read = await readRunList();
      if (!read || outdated) return;
      const { sequence, lastPushes } = read;
      // Widened to unknown because the declared type doesn't guarantee what arrives at run time.
      const answer: unknown = read.runs;
      if (!Array.isArray(answer)) {
        setListError(runListTexts.notAList(answer));
        return;
      }
      const records = answer.filter(isRunRecordShape);
      setRuns((held) => mergeRunRecords(records, held, sequence, lastPushes));
      // With one bad record among three, the other two are still merged and the text says 1 of 3.
      const unreadable = answer.length - records.length;
      setListError(
        unreadable > 0 ? runListTexts.recordsUnreadable(unreadable, answer.length) : null,
      );
    };
    load().catch((error: unknown) => {
      if (!outdated) setListError(errorDetailText(error) ?? runListTexts.headline);
    });
    // Runs before the next read and on unmount, so an answer that comes late changes neither the
    // runs nor the error.
    return () => {
      outdated = true;
    };
  }, [reloads]);

  return { runs, listError, reload: () => setReloads((count) => count + 1) };
}
