import { type FileConflict, reviewableConflictTasks } from "../drift/fileConflicts.js";

/** Texts for My work about tasks that changed the same files. */

export const conflictPairFootnote =
  "A pair shows on a task’s review while that task’s return is waiting for your review.";
export const conflictPairEachFootnote =
  "Each also shows on a task’s review while that task’s return is waiting for your review.";

export interface ConflictSummaryItem {
  kind: "pairs" | "referee-conflicts";
  count: number;
  text: string;
  /** The task of the newest return that can be reviewed. */
  firstTaskId: string | null;
  /** The tasks offered if no return can be reviewed: both tasks of the first pair. */
  openTaskIds: readonly string[];
  tone: "attention" | "neutral";
}

export function conflictSummaryItem(
  kind: ConflictSummaryItem["kind"],
  pairs: readonly FileConflict[],
  text: string,
  canOpen: (taskId: string) => boolean,
): ConflictSummaryItem {
  const firstTaskId = pairs.flatMap(reviewableConflictTasks).find(canOpen) ?? null;
  return {
    kind,
    count: pairs.length,
    text,
    firstTaskId,
    openTaskIds: firstTaskId ? [] : (pairs[0]?.sides.map(({ taskId }) => taskId) ?? []),
    tone: kind === "referee-conflicts" ? "attention" : "neutral",
  };
}

/** `verdicts` is keyed by pair. */
export function conflictNotChecked(
  verdicts: ReadonlyMap<string, { status: string }>,
  pairKey: string,
): boolean {
  return (verdicts.get(pairKey)?.status ?? "not-checked") === "not-checked";
}
