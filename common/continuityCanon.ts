/**
 * A project's continuity canon: the operator's decisions, the recent state and the open threads
 * that travel with every hand-off. The page keeps it; the board holds a copy.
 */

export interface ContinuityCanon {
  version: 1;
  projectId: string;
  updatedAt: string;
  /** In the operator's order, at most 50. */
  decisions: readonly CanonDecision[];
  /** How many were dropped off the front. */
  droppedDecisionCount: number;
  /** Oldest first, at most 10. */
  currentState: readonly CanonStateEntry[];
  /** Oldest first, at most 20. */
  openThreads: readonly CanonThread[];
}

/** Chosen among candidates, taken over from the board's tasks, or typed as a rule. */
export const CANON_DECISION_ORIGINS = ["choose", "acceptance", "authored"] as const;
export type CanonDecisionOrigin = (typeof CANON_DECISION_ORIGINS)[number];

export interface CanonDecision {
  id: string;
  decisionText: string;
  /** What was turned down. */
  alternatives: readonly string[];
  decidedAt: string;
  origin: CanonDecisionOrigin;
  artifactId?: string;
  /** These three name the signed record on the hosted platform. */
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

/** `<board>/.corvane/continuity-canon.json`. */
export interface ContinuityCanonFile {
  version: 1;
  /** By project id. */
  canons: Readonly<Record<string, ContinuityCanon>>;
}
