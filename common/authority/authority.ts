/** Disputes on a board, and how they are decided. */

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

/**
 * The layers that can decide a dispute, in the order in which they are asked. The first one that
 * rules decides.
 */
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

/** Members stand in the order in which they are written and hashed. */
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
  /** The hash of the board's previous resolution. */
  prevResolutionHash: string | null;
  hash: string;
}

/** A Markdown file in the board's `canon/` folder. */
export interface CanonDoc {
  path: string;
  /** The file name without its extension. */
  slug: string;
  title: string | null;
  tags: string[];
  body: string;
}

/** The operator's ruling on a question, which applies wherever the question comes up again. */
export interface OperatorOverride {
  id: string;
  /** The only dispute that the ruling settles, if a secret was removed from the question. */
  disputeId?: string;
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

/** What a file says, which only counts if the board's record has it too. */
export type Stored<Entry> = Entry & {
  /** Null while the record doesn't verify, since it then neither proves nor refutes anything. */
  isOnRecord: boolean | null;
};

export interface AuthoritySnapshot {
  boardFolderPath: string;
  canonRoot: string;
  disputesRoot: string;
  eventPath: string;
  canonDocs: CanonDoc[];
  /** Newest first, as are the resolutions. */
  disputes: Stored<DisputeRecord>[];
  resolutions: Stored<ResolutionRecord>[];
  operatorOverrides: Stored<OperatorOverride>[];
  frameworkRefs: FrameworkRef[];
}

export interface FileDisputeRequest {
  boardFolderPath: string;
  taskId: string;
  question: string;
  candidates: DisputeCandidate[];
  tags?: string[];
  filedBy?: string;
  /** The project of its task, whose evidence pack then has the dispute. */
  projectId?: string;
  /** Set for disputes that an automatic audit filed: where it found them. */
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
  /** The dispute that the operator rules on. */
  disputeId?: string;
  question: string;
  verdict: string;
  filedBy?: string;
}

/** The entry is on the record and in force. A warning names a later step that failed. */
export type Filed<Entry> = Entry & { warning?: string };
