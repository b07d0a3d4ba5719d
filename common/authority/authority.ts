/** Disagreements on a board, and what decides them. */

export interface DisputeRecord {
  id: string;
  taskId: string;
  question: string;
  tags: string[];
  /** In the order in which they were filed. */
  candidates: DisputeCandidate[];
  filedBy: string;
  filedAt: string;
}

export interface DisputeCandidate {
  agent: string;
  position: string;
  reasoning?: string;
  referencedEvidence?: string[];
}

/** Asked in this order; the first one that rules ends it. */
export const AUTHORITY_LAYERS = [
  "operator_override",
  "project_canon",
  "prior_decision",
  "framework_docs",
  "repo_evidence",
  "reviewer_strength",
  "escalate",
] as const;
export type AuthorityLayer = (typeof AUTHORITY_LAYERS)[number];

export type ResolutionVerdict =
  | { kind: "candidate"; candidateAgent: string; candidatePosition: string }
  | { kind: "override"; verdict: string }
  | { kind: "operator_required"; reason: string };

export interface CandidateScore {
  agent: string;
  position: string;
  /** From 0 to 1. */
  score: number;
}

export interface CascadeStep {
  layer: AuthorityLayer;
  consulted: string;
  matched: boolean;
  excerpt?: string;
  candidateScores?: CandidateScore[];
}

/** The members have the order in which they are written and hashed. */
export interface ResolutionRecord {
  id: string;
  disputeId: string;
  taskId: string;
  question: string;
  questionHash: string;
  verdict: ResolutionVerdict;
  cascadeStop: AuthorityLayer;
  trace: CascadeStep[];
  resolvedAt: string;
  /** Of the board's newest earlier resolution. */
  prevResolutionHash: string | null;
  hash: string;
}

/** A Markdown file of the board's `canon/`. */
export interface CanonDoc {
  path: string;
  /** The file's name without its ending. */
  slug: string;
  title: string | null;
  tags: string[];
  body: string;
}

/** The operator's ruling on a question, wherever it comes up. */
export interface OperatorOverride {
  id: string;
  questionHash: string;
  question: string;
  verdict: string;
  filedBy: string;
  at: string;
}

export interface FrameworkRef {
  name: string;
  url: string;
  tags?: string[];
}

export interface AuthoritySnapshot {
  boardFolderPath: string;
  canonRoot: string;
  disputesRoot: string;
  eventPath: string;
  canonDocs: CanonDoc[];
  /** Newest first, like the resolutions. */
  disputes: DisputeRecord[];
  resolutions: ResolutionRecord[];
  operatorOverrides: OperatorOverride[];
  frameworkRefs: FrameworkRef[];
}

export interface FileDisputeRequest {
  boardFolderPath: string;
  taskId: string;
  question: string;
  candidates: DisputeCandidate[];
  tags?: string[];
  filedBy?: string;
  /** These say where an automatic audit found it. */
  projectId?: string;
  missionId?: string;
  transmissionId?: string;
  sourceResponseId?: string;
  auditId?: string;
}

export interface ResolveDisputeRequest {
  boardFolderPath: string;
  disputeId: string;
}

export interface OperatorOverrideRequest {
  boardFolderPath: string;
  question: string;
  verdict: string;
  filedBy?: string;
}

/** What was filed is in force; a warning says what went wrong after it went on the record. */
export type Filed<Entry> = Entry & { warning?: string };
