import type { CanonDecision, ContinuityCanon } from "../../common/board/canon.js";
import { keepUnchanged } from "../lib/keepUnchanged.js";
import { byTime } from "../lib/times.js";
import { MAX_DECISIONS, MAX_STATE_ENTRIES, MAX_THREADS } from "./canonChanges.js";

/**
 * Merges the page's copy of a canon with the board's. If both have the same time, the board's
 * counts as newer. If nothing changes, the page's own object is returned.
 */
export function mergeContinuityCanon(
  page: ContinuityCanon | undefined,
  board: ContinuityCanon | undefined,
): ContinuityCanon | undefined {
  if (!page || !board) return page ?? board;
  const [older, newer] = page.updatedAt <= board.updatedAt ? [page, board] : [board, page];
  const decisions = mergedDecisions(older.decisions, newer.decisions);
  const kept = decisions.slice(-MAX_DECISIONS);
  const everRecorded = Math.max(
    older.decisions.length + older.droppedDecisionCount,
    newer.decisions.length + newer.droppedDecisionCount,
    decisions.length,
  );
  const merged: ContinuityCanon = {
    version: 1,
    projectId: newer.projectId,
    updatedAt: newer.updatedAt,
    decisions: kept,
    droppedDecisionCount: everRecorded - kept.length,
    currentState: union(older.currentState, newer.currentState)
      .sort((a, b) => byTime(a.at, b.at))
      .slice(-MAX_STATE_ENTRIES),
    openThreads: union(
      older.openThreads,
      newer.openThreads,
      // If either copy says that a thread is resolved, it stays resolved.
      (old, next) => (old.status === "resolved" && next.status === "open" ? old : next),
    )
      .sort((a, b) => byTime(a.openedAt, b.openedAt))
      .slice(-MAX_THREADS),
  };
  return keepUnchanged(page, merged);
}

/**
 * The order of the newer copy is kept, because the operator may have chosen it. Decisions that it
 * lacks are inserted by time.
 */
function mergedDecisions(
  older: readonly CanonDecision[],
  newer: readonly CanonDecision[],
): CanonDecision[] {
  const known = new Map(older.map((decision) => [decision.id, decision]));
  const merged = newer.map((decision) => ({ ...known.get(decision.id), ...decision }));
  const inNewer = new Set(newer.map(({ id }) => id));
  for (const decision of older) {
    if (inNewer.has(decision.id)) continue;
    const later = merged.findIndex(({ decidedAt }) => decidedAt > decision.decidedAt);
    merged.splice(later === -1 ? merged.length : later, 0, decision);
  }
  return merged;
}

function union<Entry extends { id: string }>(
  older: readonly Entry[],
  newer: readonly Entry[],
  choose: (old: Entry, next: Entry) => Entry = (_old, next) => next,
): Entry[] {
  const entries = new Map(older.map((entry) => [entry.id, entry]));
  for (const entry of newer) {
    const old = entries.get(entry.id);
    entries.set(entry.id, old ? choose(old, entry) : entry);
  }
  return [...entries.values()];
}
