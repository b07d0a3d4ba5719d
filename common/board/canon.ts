import { isJsonObject, isNonEmptyText } from "../lib/json.js";

/**
 * A project's canon: the operator's decisions, the recent state and the open threads that go out
 * with every dispatch. The page owns it; the board holds a copy.
 */

export interface ContinuityCanon {
  version: 1;
  projectId: string;
  updatedAt: string;
  /** In the operator's order, at most 50. */
  decisions: readonly CanonDecision[];
  /** How many old decisions were dropped to stay within the limit. */
  droppedDecisionCount: number;
  /** Oldest first, at most 10. */
  currentState: readonly CanonStateEntry[];
  /** Oldest first, at most 20. */
  openThreads: readonly CanonThread[];
}

/**
 * Picked from candidates, taken over from an accepted task, or written by the operator as a rule.
 */
const CANON_DECISION_ORIGINS = ["choose", "acceptance", "authored"] as const;
type CanonDecisionOrigin = (typeof CANON_DECISION_ORIGINS)[number];

export interface CanonDecision {
  id: string;
  decisionText: string;
  /** The options that were turned down. */
  alternatives: readonly string[];
  decidedAt: string;
  /** When the operator last changed the text. */
  rewordedAt?: string;
  origin: CanonDecisionOrigin;
  artifactId?: string;
  /** These three identify the signed record on the hosted platform. */
  tavrinTaskId?: string;
  signedRecordId?: string;
  verifyUrl?: string;
}

export interface CanonStateEntry {
  id: string;
  label: string;
  detail: string;
  at: string;
}

export interface CanonThread {
  id: string;
  text: string;
  openedAt: string;
  status: "open" | "resolved";
  resolvedAt?: string;
}

/** The file `<board>/.corvane/continuity-canon.json`. */
export interface ContinuityCanonFile {
  version: 1;
  /** By project id. */
  canons: Readonly<Record<string, BoardCanon>>;
}

export interface BoardCanon extends ContinuityCanon {
  /** The project's tasks, which find their decisions by it if the page lost the project. */
  taskIds?: readonly string[];
}

/**
 * The room that a canon gets in a hosted review, in UTF-16 code units. Each line counts with its line
 * end.
 */
export const CONTINUITY_CANON_MAX_CHARS = 8000;
/** The same for an agent's brief, where 50 decisions of 400 characters must fit. */
export const DISPATCH_CANON_MAX_CHARS = 40_000;

/** Ids become parts of names and sentences, and a board may come from anybody. */
export function isProjectId(value: unknown): value is string {
  return typeof value === "string" && /^[\w-]+$/.test(value);
}

type StoredCanonRead =
  /** `dropped` names the invalid entries, such as `decisions[2]`. */
  { canon: BoardCanon; dropped: string[] } | { problem: "not-an-object" | "version" | "unnamed" };

/** Reads a stored canon and drops its invalid entries. Valid entries stay unchanged. */
export function readStoredCanon(stored: unknown): StoredCanonRead {
  if (!isJsonObject(stored)) return { problem: "not-an-object" };
  const { version, projectId, updatedAt, droppedDecisionCount } = stored;
  if (version !== 1) return { problem: "version" };
  if (!isProjectId(projectId) || !isNonEmptyText(updatedAt)) return { problem: "unnamed" };
  const dropped: string[] = [];
  const entriesOf = <Entry>(list: string, isEntry: (entry: unknown) => entry is Entry): Entry[] => {
    const entries: readonly unknown[] = Array.isArray(stored[list]) ? stored[list] : [];
    return entries.filter((entry, index): entry is Entry => {
      const holds = isEntry(entry);
      if (!holds) dropped.push(`${list}[${index}]`);
      return holds;
    });
  };
  const taskIds = Array.isArray(stored.taskIds) ? stored.taskIds.filter(isNonEmptyText) : [];
  const canon: BoardCanon = {
    version,
    projectId,
    updatedAt,
    decisions: entriesOf("decisions", isCanonDecision),
    droppedDecisionCount: wholeCount(droppedDecisionCount),
    currentState: entriesOf("currentState", isCanonStateEntry),
    openThreads: entriesOf("openThreads", isCanonThread),
    ...(taskIds.length > 0 && { taskIds }),
  };
  return { canon, dropped };
}

function isCanonDecision(value: unknown): value is CanonDecision {
  return (
    isJsonObject(value) &&
    isNonEmptyText(value.id) &&
    typeof value.decisionText === "string" &&
    Array.isArray(value.alternatives) &&
    value.alternatives.every((alternative) => typeof alternative === "string") &&
    isNonEmptyText(value.decidedAt) &&
    CANON_DECISION_ORIGINS.some((origin) => origin === value.origin) &&
    [value.rewordedAt, value.artifactId, value.tavrinTaskId].every(isTextOrAbsent) &&
    [value.signedRecordId, value.verifyUrl].every(isTextOrAbsent)
  );
}

function isCanonStateEntry(value: unknown): value is CanonStateEntry {
  return (
    isJsonObject(value) &&
    isNonEmptyText(value.id) &&
    typeof value.label === "string" &&
    typeof value.detail === "string" &&
    isNonEmptyText(value.at)
  );
}

function isCanonThread(value: unknown): value is CanonThread {
  return (
    isJsonObject(value) &&
    isNonEmptyText(value.id) &&
    typeof value.text === "string" &&
    isNonEmptyText(value.openedAt) &&
    (value.status === "open" || value.status === "resolved") &&
    isTextOrAbsent(value.resolvedAt)
  );
}

function isTextOrAbsent(value: unknown): boolean {
  return value === undefined || typeof value === "string";
}

function wholeCount(value: unknown): number {
  return typeof value === "number" && Number.isFinite(value) && value >= 0 ? Math.floor(value) : 0;
}
