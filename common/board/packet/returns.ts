import type { ChainPlace } from "../lanes.js";
import type { StateRead } from "./states.js";

/** The State of a return that can't be tied to the current assignment: the operator decides. */
export const NEEDS_OPERATOR = "NEEDS_OPERATOR";

/**
 * How it is known which agent a return is from. `declared`: only the block's own text says so, and
 * anybody can write that.
 */
export const AGENT_ATTRIBUTIONS = [
  "dispatch_path",
  "handoff_path",
  "manual_operator",
  "declared",
] as const;
export type AgentAttribution = (typeof AGENT_ATTRIBUTIONS)[number];

export const SIGNAL_SOURCE_KINDS = ["packet", "inbox", "handoff", "report"] as const;
export type SignalSourceKind = (typeof SIGNAL_SOURCE_KINDS)[number];

/** What a block on the board reported, and when. */
export interface ReportedSignal {
  id: string;
  taskId: string;
  /** The file in which it was found. */
  sourcePath: string;
  action?: string;
  verdict?: string;
  /** The path of a report that the agent wrote. */
  report?: string;
  next?: string;
  /** The agent's own time, or the file's. */
  at: string;
  ingestedAt: string;
}

/** An agent's return on the record. */
export interface AgentSignalRecord extends ReportedSignal, Partial<WithheldFields> {
  type: "agent_signal";
  /** What the agent claims, or `NEEDS_OPERATOR` when the return is withheld. */
  state: StateRead | typeof NEEDS_OPERATOR;
  agent: string;
  agentAttribution: AgentAttribution;
  dispatchId?: string;
  /** Who the block itself says it is from. */
  declaredAgent?: string;
  sourceKind: SignalSourceKind;
}

export const ASSIGNMENT_STATUSES = ["assignment_unbound", "former_assignee"] as const;
type AssignmentStatus = (typeof ASSIGNMENT_STATUSES)[number];

/** Why a return was recorded and not accepted as the current assignment's answer. */
export interface WithheldFields {
  /** What the return claimed. */
  originalState: string;
  assignmentStatus: AssignmentStatus;
  returningAgent: string;
  assignedAgent: string;
  /** The record that the return was judged against. */
  assignmentRecordId: string;
  /** One sentence for the operator. */
  mismatchReason: string;
}

/** A claim found in a repository's report folder. It never counts as a return. */
export interface ReportEvidenceRecord extends ReportedSignal {
  type: "report_evidence";
  claimedState: string;
  claimedAgent: string;
  claimedDispatchId?: string;
}

/** A withheld return as the operator sees it, former assignee or not. */
export interface FormerAssigneeReturn extends ReportedSignal, WithheldFields, ChainPlace {
  type: "agent_signal";
  state: typeof NEEDS_OPERATOR;
  agent: string;
  sourceKind: SignalSourceKind;
  dispatchId?: string;
  agentAttribution?: AgentAttribution;
  declaredAgent?: string;
}

type SignalDeferralAxis = "candidates" | "files" | "bytes" | "reportRoots" | "appends";

/** What a board read left for a later one, and why. */
export interface SignalDeferral {
  axis: SignalDeferralAxis;
  /** The limit that was reached. */
  limit: number;
  deferred: number;
  detail: string;
}

/** What a board read took in of the agents' returns. */
export interface SignalIngestReport {
  /** Nothing was deferred or skipped. */
  complete: boolean;
  filesScanned: number;
  bytesScanned: number;
  candidatesFound: number;
  reportRootsScanned: number;
  signalsAppended: number;
  deferrals: SignalDeferral[];
  /** Files that are too large to be read, and folders that can't be listed. */
  skipped: { path: string; reason: string }[];
  /** The board can't be written, so nothing was taken in. Why, as a part of a sentence. */
  notTakenIn?: string;
  warning?: string;
}

export const EMPTY_SIGNAL_INGEST_REPORT: Readonly<SignalIngestReport> = {
  complete: true,
  filesScanned: 0,
  bytesScanned: 0,
  candidatesFound: 0,
  reportRootsScanned: 0,
  signalsAppended: 0,
  deferrals: [],
  skipped: [],
};

/** What the operator pasted as an agent's return. */
export interface ManualReturnRequest {
  boardFolderPath: string;
  projectId: string;
  taskId: string;
  /** The agent's id in the board's registry, exactly. */
  agentId: string;
  /** The agent's label as it was shown. */
  agent: string;
  body: string;
  /** The dispatch that the operator says it answers. */
  dispatchId?: string;
  /** These count only when the text holds no signal block for the task. */
  state?: string;
  verdict?: string;
  next?: string;
}

export interface ManualReturnResult {
  eventPath: string;
  reportPath: string;
  signal: AgentSignalRecord;
  warning?: string;
}

export interface ReturnReportRequest {
  boardFolderPath: string;
  /** Relative to the board or the task's mission source, or absolute inside one of them. */
  reportPath: string;
  missionSourceRoot?: string;
}

export type ReturnReportResult =
  | {
      ok: true;
      path: string;
      body: string;
      /** The file is longer than what was read. */
      truncated: boolean;
    }
  | { ok: false; error: string };
