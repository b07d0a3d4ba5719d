import { type ScopeVerdict, scopeObservationKinds } from "../drift/scopeVerdict.js";

/** Says what Ostrand watches on a task automatically, and what it doesn't and why. */
export interface TaskWatch {
  state: "watching" | "not-watching";
  text: string;
  notWatching: readonly string[];
}

/** Whether a referee may check agents without the operator asking for it. */
export type AutomaticChecks = { run: true } | { run: false; text: string };

export interface WatchFacts {
  /** An agent has returned work on the task. */
  hasSignal: boolean;
  scope: Pick<ScopeVerdict, "kind"> | null;
  /** The agent's isolated copy is known, from its return or from its start. */
  hasCopy: boolean;
  /** How many files the return names. */
  namedFiles: number;
  /** Null if nothing checks several agents automatically. */
  autoGate: AutomaticChecks | null;
  /** The number of recorded decisions of the task's project. */
  decisions: number;
}

const NOTHING_RETURNED = "nothing has been returned yet";

const SCOPE_NOT_WATCHED: Readonly<Partial<Record<ScopeVerdict["kind"], string>>> = {
  undeclared: "the task declares none",
  not_checkable: "the task’s scope names nothing a file check can test",
  could_not_observe: "the files couldn’t be observed",
};

export function taskWatchSummary(facts: WatchFacts): TaskWatch {
  const { hasSignal, scope, namedFiles, decisions } = facts;
  const items = [scopeItem(facts), sameFilesItem(facts), refereeItem(facts)];
  const watching = items.flatMap((item) => (item?.why === null ? item.name : []));
  const notWatching = items.flatMap((item) => (item?.why ? `${item.name} — ${item.why}` : []));
  if (decisions > 0) {
    notWatching.push(
      "recorded decisions — checked when you open this review; automatically only while the task’s working notes are open",
    );
  }
  if (watching.length > 0) {
    return { state: "watching", text: `Watching: ${watching.join(", ")}.`, notWatching };
  }
  const text = !hasSignal
    ? "Not watching yet: nothing has been returned on this task."
    : scope === null && namedFiles === 0 && !facts.hasCopy
      ? "Not watching: its return named no workspace and no files, so nothing can be checked automatically."
      : `Not watching: ${notWatching[0]}.`;
  return { state: "not-watching", text, notWatching };
}

interface WatchItem {
  name: string;
  /** Why it isn't watched. */
  why: string | null;
}

function scopeItem({ hasSignal, scope, hasCopy }: WatchFacts): WatchItem {
  const name = "file scope";
  if (!hasSignal) return { name, why: NOTHING_RETURNED };
  const kind = scope?.kind ?? "not_observed";
  if (scopeObservationKinds.has(kind)) return { name, why: null };
  if (kind === "not_observed") {
    const why = "its files haven’t been compared with the task’s scope";
    return { name, why: hasCopy ? why : "its return named no workspace" };
  }
  return { name, why: SCOPE_NOT_WATCHED[kind] ?? "its scope note couldn’t be read" };
}

function sameFilesItem({ hasSignal, namedFiles, autoGate }: WatchFacts): WatchItem | null {
  if (!autoGate) return null;
  if (!hasSignal) return { name: "same-file changes", why: NOTHING_RETURNED };
  return namedFiles > 0
    ? { name: "other agents changing the same files", why: null }
    : { name: "same-file changes", why: "its return lists no files" };
}

function refereeItem({ autoGate, namedFiles, decisions }: WatchFacts): WatchItem | null {
  const name = "automatic referee";
  if (!autoGate) return null;
  if (!autoGate.run) return { name, why: autoGate.text };
  const canStart = namedFiles > 0 || decisions > 0;
  return { name, why: canStart ? null : "nothing on this task can start one yet" };
}
