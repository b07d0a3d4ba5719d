/*
 * Derives a new canon from a given one and never alters its input. New entries go to the end of
 * their list, so a list that grows too long loses entries from its front. Each change also sets
 * updatedAt, by which mergeContinuityCanon tells the newer of two copies. A canon from storage
 * goes through validateContinuityCanon, which applies the same list limits.
 */
import {
  type BoardCanon,
  type CanonDecision,
  type CanonStateEntry,
  type CanonThread,
  type ContinuityCanon,
  readStoredCanon,
} from "../../common/board/canon.js";
import { isJsonObject } from "../../common/lib/json.js";
import { truncateWithEllipsis } from "../lib/shortTexts.js";

/**
 * Changes to a project's canon, which holds its decisions. Each function returns the same object if
 * nothing changed, so that callers only store real changes.
 */

export const MAX_DECISIONS = 50;
/**
 * Merging uses these limits too, so joining two copies can't exceed them.
 */
export const MAX_STATE_ENTRIES = 10;
export const MAX_THREADS = 20;

/**
 * The ellipsis counts: a text of 401 characters becomes 399 and the ellipsis.
 */
export const DECISION_CHARS = 400;
const ALTERNATIVE_CHARS = 300;
const MAX_ALTERNATIVES = 5;
const DETAIL_CHARS = 280;

/**
 * ISO times in UTC, which sort by time when compared as text. Merging relies on this.
 */
function now(): string {
  return new Date().toISOString();
}

export function emptyContinuityCanon(projectId: string, at: string = now()): ContinuityCanon {
  return {
    version: 1,
    projectId,
    updatedAt: at,
    decisions: [],
    droppedDecisionCount: 0,
    currentState: [],
    openThreads: [],
  };
}

export interface NewDecision {
  decisionText: string;
  alternatives: readonly string[];
  /** `choose` by default. */
  origin?: CanonDecision["origin"];
  /**
   * Lets replaceEarlierChoice find the decision again by the result it was made from.
   */
  artifactId?: string;
  /**
   * Becomes the time of the decision and also the canon's updatedAt.
   */
  at?: string;
  /** Part of the new id. The current time by default. */
  epochMs?: number;
}

/**
 * Also returns the decision, since its id and shortened texts are only determined here.
 */
export function appendCanonDecisionRecord(
  canon: ContinuityCanon,
  { decisionText, alternatives, origin = "choose", artifactId, at = now(), epochMs }: NewDecision,
): { canon: ContinuityCanon; decision: CanonDecision } {
  const taken = new Set(canon.decisions.map(({ id }) => id));
  const idAt = (ms: number) => `cd-${canon.projectId}-${ms.toString(36)}`;
  let ms = epochMs ?? Date.now();
  // Two decisions in the same millisecond would get the same id, and changes by id would then hit
  // both. Counting up gives, for 36, "10" first and then "11".
  while (taken.has(idAt(ms))) ms += 1;
  const decision: CanonDecision = {
    id: idAt(ms),
    decisionText: truncateWithEllipsis(decisionText, DECISION_CHARS),
    alternatives: alternatives
      .slice(0, MAX_ALTERNATIVES)
      .map((alternative) => truncateWithEllipsis(alternative, ALTERNATIVE_CHARS)),
    decidedAt: at,
    origin,
    ...(artifactId && { artifactId }),
  };
  const decisions = [...canon.decisions, decision];
  // With 51 decisions, one is cut and counted, so held plus dropped still gives the number
  // recorded. Without Math.max, 3 decisions would give -47 and lower that count.
  const dropped = Math.max(0, decisions.length - MAX_DECISIONS);
  return {
    canon: {
      ...canon,
      updatedAt: at,
      decisions: decisions.slice(dropped),
      droppedDecisionCount: canon.droppedDecisionCount + dropped,
    },
    decision,
  };
}

export function patchCanonDecisionRecord(
  canon: ContinuityCanon,
  decisionId: string,
  patch: Partial<CanonDecision>,
  at: string = now(),
): ContinuityCanon {
  if (!canon.decisions.some(({ id }) => id === decisionId)) return canon;
  // A field set to undefined would erase the stored value when spread over the decision, so such
  // fields are treated as not given.
  const fields = Object.fromEntries(
    Object.entries(patch).filter(([, value]) => value !== undefined),
  );
  return {
    ...canon,
    updatedAt: at,
    decisions: canon.decisions.map((decision) =>
      decision.id === decisionId ? { ...decision, ...fields } : decision,
    ),
  };
}

/** Changes the text of a decision. */
export function editCanonDecisionText(
  canon: ContinuityCanon,
  decisionId: string,
  text: string,
): ContinuityCanon {
  // Shortened before the comparison, because the stored text was shortened as well. Otherwise,
  // saving an overlong text twice would count as a second change.
  const decisionText = truncateWithEllipsis(text, DECISION_CHARS);
  const decision = canon.decisions.find(({ id }) => id === decisionId);
  // The patch would give a new object even for an equal text, so this check keeps rewordedAt for
  // real changes.
  return !decision || decision.decisionText === decisionText
    ? canon
    : patchCanonDecisionRecord(canon, decisionId, { decisionText, rewordedAt: now() });
}

/**
 * The dropped count stays as it is, since it counts what the limit removed and not what was
 * deleted.
 */
export function deleteCanonDecision(canon: ContinuityCanon, decisionId: string): ContinuityCanon {
  const decisions = canon.decisions.filter(({ id }) => id !== decisionId);
  return decisions.length === canon.decisions.length
    ? canon
    : { ...canon, updatedAt: now(), decisions };
}

/** The operator changed his mind between these results, so only the new choice stays. */
export function replaceEarlierChoice(
  canon: ContinuityCanon,
  decisionId: string,
  artifactIds: readonly string[],
): ContinuityCanon {
  // The ids come from the original list, while each step deletes from the previous result. If none
  // match, reduce returns the canon itself.
  return canon.decisions
    .filter(({ id, artifactId = "" }) => id !== decisionId && artifactIds.includes(artifactId))
    .reduce((kept, { id }) => deleteCanonDecision(kept, id), canon);
}

/** Puts the named decisions first, in this order. The others keep their order. */
export function reorderCanonDecisions(
  canon: ContinuityCanon,
  decisionIds: readonly string[],
): ContinuityCanon {
  const byId = new Map(canon.decisions.map((decision) => [decision.id, decision]));
  // A set keeps the first position of each id. For decisions a, b, c and the ids c, a, this gives
  // c, a, b, so a decision that isn't named can't get lost.
  const order = new Set([...decisionIds, ...byId.keys()]);
  // Ids without a decision add nothing.
  const decisions = [...order].flatMap((id) => byId.get(id) ?? []);
  const isUnchanged = decisions.every((decision, at) => decision === canon.decisions[at]);
  return isUnchanged ? canon : { ...canon, updatedAt: now(), decisions };
}

export type NewStateEntry = Omit<CanonStateEntry, "at"> & { at?: string };

export function appendCanonStateRecord(
  canon: ContinuityCanon,
  { id, label, detail, at = now() }: NewStateEntry,
): ContinuityCanon {
  // An id is recorded once. A later entry with the same id is ignored, even if its detail differs.
  if (canon.currentState.some((entry) => entry.id === id)) return canon;
  const entry = { id, label, detail: truncateWithEllipsis(detail, DETAIL_CHARS), at };
  return {
    ...canon,
    updatedAt: at,
    currentState: [...canon.currentState, entry].slice(-MAX_STATE_ENTRIES),
  };
}

export type NewThread = Pick<CanonThread, "id" | "text"> & { openedAt?: string };

/** A thread that was resolved can't be opened again. */
export function openCanonThreadRecord(
  canon: ContinuityCanon,
  { id, text, openedAt = now() }: NewThread,
): ContinuityCanon {
  // Applies to resolved threads too, which is why they stay in the list until room is needed.
  if (canon.openThreads.some((thread) => thread.id === id)) return canon;
  const thread: CanonThread = {
    id,
    text: truncateWithEllipsis(text, DETAIL_CHARS),
    openedAt,
    status: "open",
  };
  return {
    ...canon,
    updatedAt: openedAt,
    openThreads: withoutOverflow([...canon.openThreads, thread]),
  };
}

/** If there are too many threads, resolved ones are removed first. */
function withoutOverflow(threads: readonly CanonThread[]): CanonThread[] {
  // With 21 threads, the overflow is 1, and the first resolved one uses it up. Further resolved
  // ones stay.
  let overflow = threads.length - MAX_THREADS;
  const kept = threads.filter(({ status }) => {
    if (overflow <= 0 || status !== "resolved") return true;
    overflow -= 1;
    return false;
  });
  // Only matters if too few were resolved: then the oldest open threads go.
  return kept.slice(-MAX_THREADS);
}

export function resolveCanonThreadRecord(
  canon: ContinuityCanon,
  threadId: string,
  at: string = now(),
): ContinuityCanon {
  // A resolved thread isn't found, so its first resolvedAt is kept. The index is then -1, which
  // gives no thread, and the canon is returned as it is.
  const index = canon.openThreads.findIndex(
    ({ id, status }) => id === threadId && status === "open",
  );
  const thread = canon.openThreads[index];
  if (!thread) return canon;
  return {
    ...canon,
    updatedAt: at,
    openThreads: canon.openThreads.with(index, { ...thread, status: "resolved", resolvedAt: at }),
  };
}

/** Validates a stored canon. Invalid entries are left out. */
export function validateContinuityCanon(stored: unknown): BoardCanon | undefined {
  const read = readStoredCanon(stored);
  // Only two problems are worth a warning. For others, the result is undefined without a message.
  if ("problem" in read) {
    if (read.problem === "version") {
      const version = isJsonObject(stored) ? stored.version : undefined;
      console.warn(`[continuity-canon] unsupported canon version ${version} — ignoring`);
    } else if (read.problem === "unnamed") {
      console.warn("[continuity-canon] canon missing projectId/updatedAt — ignoring");
    }
    return undefined;
  }
  const { canon, dropped } = read;
  if (dropped.length > 0) {
    const entries = dropped.length === 1 ? "entry" : "entries";
    console.warn(
      `[continuity-canon] canon for ${canon.projectId} dropped ${dropped.length} invalid ${entries}: ${dropped.join(", ")}`,
    );
  }
  // Keeps the ends of the lists, where new entries are added.
  return {
    ...canon,
    decisions: canon.decisions.slice(-MAX_DECISIONS),
    currentState: canon.currentState.slice(-MAX_STATE_ENTRIES),
    openThreads: canon.openThreads.slice(-MAX_THREADS),
  };
}
