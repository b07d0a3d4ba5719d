/** Texts for My work and the review about tasks that changed the same files. */
import type { AgentProfile } from "../../common/agents/agents.js";
import {
  type ConflictSide,
  type FileConflict,
  reviewableConflictTasks,
  signalTimeNotFuture,
} from "../drift/fileConflicts.js";
import type { AutoRefereeGate } from "../drift/referee/autoRefereeConsent.js";
import { groupRefereeSkipNotes, type SkipNotes } from "../drift/referee/conflictReferee.js";
import type { ConflictVerdicts } from "../drift/referee/conflictVerdicts.js";
import { countNoun } from "../lib/shortTexts.js";

/**
 * The number of pairs picks the mode: "none" for 0, "list" for 1 to 3, "summary" from 4 on.
 */
type SameFilesBannerModel =
  | { mode: "none" }
  | { mode: "list"; conflicts: readonly FileConflict[]; footnote: string }
  | { mode: "summary"; sentences: readonly ConflictSummaryItem[]; footnote: string };

const conflictPairFootnote =
  "A pair shows on a task’s review while that task’s return is waiting for your review.";
const conflictPairEachFootnote =
  "Each also shows on a task’s review while that task’s return is waiting for your review.";

const LISTED_PAIRS = 3;
/** How long a pair stays in the banner. */
const PERIOD = "14 days";

/** `conflicts` holds the recent ones, the newest first. */
export function sameFilesBannerModel(
  conflicts: readonly FileConflict[],
  verdicts: ConflictVerdicts["verdicts"],
  now: number,
  canOpen: (taskId: string) => boolean,
): SameFilesBannerModel {
  if (conflicts.length === 0) return { mode: "none" };
  // NaN marks a pair without a usable time. Such pairs still count and are still listed; they only
  // can't be said to fall within the period.
  const timed = conflicts.filter((pair) => !Number.isNaN(signalTimeNotFuture(pair, now)));
  if (conflicts.length <= LISTED_PAIRS) {
    // One pair without a usable time is enough to drop the period, since the footnote speaks for
    // the whole list.
    const period = timed.length === conflicts.length ? `From the last ${PERIOD}. ` : "";
    return { mode: "list", conflicts, footnote: period + conflictPairEachFootnote };
  }
  // An entry can exist without a finished verdict, so its status is checked before its label.
  // Pairs without an entry drop out here.
  const inConflict = conflicts.filter(({ key }) => {
    const verdict = verdicts.get(key)?.verdict;
    return verdict?.status === "verdict" && verdict.label === "conflicts";
  });
  // This sentence covers all pairs and has to stay first, because the next one refers back to it
  // with "of them".
  const sentences = [
    conflictSummaryItem("pairs", conflicts, pairsText(timed, conflicts.length), canOpen),
  ];
  if (inConflict.length > 0) {
    const text = `In ${inConflict.length} of them, a referee found conflicts with evidence`;
    sentences.push(conflictSummaryItem("referee-conflicts", inConflict, text, canOpen));
  }
  return { mode: "summary", sentences, footnote: conflictPairFootnote };
}

/**
 * Splits the total into three groups that don't overlap and leaves out the empty ones. With a
 * total of 5, of which 4 are timed and 3 of those have the workspace "same", the parts count 3, 1
 * and 1. `timed` must be a subset of the pairs in `total`, or the last number would be wrong.
 */
function pairsText(timed: readonly FileConflict[], total: number): string {
  const same = timed.filter(({ workspace }) => workspace === "same").length;
  const [other, untimed] = [timed.length - same, total - timed.length];
  const runs = (count: number) => countNoun(count, "pair of agent runs", "pairs of agent runs");
  const parts: string[] = [];
  if (same > 0) parts.push(`${runs(same)} changed the same files in the last ${PERIOD}`);
  // The wording depends on whether a part precedes it: "1 more" makes sense only after a first
  // count, so otherwise the part names the runs and the period itself.
  if (other > 0) {
    const overlap = "may overlap (repository not confirmed)";
    parts.push(
      same > 0
        ? `${other} more ${overlap}`
        : `${runs(other)} named the same files in the last ${PERIOD} and ${overlap}`,
    );
  }
  if (untimed > 0) {
    const more = countNoun(untimed, "more pair");
    parts.push(
      `${parts.length > 0 ? more : runs(untimed)} named the same files in returns with no usable time`,
    );
  }
  return parts.join("; ");
}

/** Explains why pairs that nobody has checked yet can't be checked. */
export function conflictNotes(
  conflicts: readonly FileConflict[],
  { verdicts, running }: Pick<ConflictVerdicts, "verdicts" | "running">,
  facts: {
    gate: AutoRefereeGate;
    profiles: readonly AgentProfile[] | undefined;
    now: number;
    nameOf?: (conflict: FileConflict) => string;
  },
): SkipNotes {
  const { gate, profiles, now, nameOf } = facts;
  // A gate that only lacks permission is treated like one that may run. For any other reason, null
  // is passed on.
  const autoLive = gate.run || gate.reason === "needs-permission" ? { now } : null;
  return groupRefereeSkipNotes(conflicts, {
    // A pair needs no note while its check is running or once it has a finished verdict. An entry
    // with any other status still gets one.
    needsNote: ({ key }) => !running.has(key) && verdicts.get(key)?.verdict.status !== "verdict",
    autoLive,
    profiles,
    ...(nameOf && { nameOf }),
  });
}

/** The side of the pair that belongs to the other task. */
export function otherSide({ sides }: FileConflict, taskId: string): ConflictSide {
  // Ids are compared without regard to case. If both sides belong to `taskId`, nothing is found
  // and the second side is returned.
  return sides.find((side) => side.taskId.toUpperCase() !== taskId.toUpperCase()) ?? sides[1];
}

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
  // Takes the first task that can be opened, so the link leads to the newest return only if
  // `pairs` is ordered from newest to oldest. If there is none, the tasks of the first pair are
  // offered instead, and an empty list of pairs gives an empty offer.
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
  // A pair without an entry counts the same as one with the status "not-checked". Any other
  // status, such as "conflict", gives false.
  return (verdicts.get(pairKey)?.status ?? "not-checked") === "not-checked";
}
