import { type ChainPlace, safeAgentSlug } from "../lanes.js";
import type { StateRead } from "./states.js";

/**
 * The State of a return that doesn't match the current assignment, so that the operator has to
 * decide.
 */
export const NEEDS_OPERATOR = "NEEDS_OPERATOR";

/**
 * How the author of a return is known. `declared` means that only the block's own text names the
 * agent, and anybody can write that.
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

/** What a signal block reported, and when. */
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
  /** The time that the agent gave, or else the file's. */
  at: string;
  ingestedAt: string;
}

/** An agent's return, as the record holds it. */
export interface AgentSignalRecord extends ReportedSignal, Partial<WithheldFields> {
  type: "agent_signal";
  /** The State that the agent claims, or `NEEDS_OPERATOR` when the return is withheld. */
  state: StateRead | typeof NEEDS_OPERATOR;
  agent: string;
  agentAttribution: AgentAttribution;
  dispatchId?: string;
  /** The agent that the block itself names. */
  declaredAgent?: string;
  /** In the trace of parking or blocking a task: the State in which it goes on. */
  resumes?: string;
  sourceKind: SignalSourceKind;
  /**
   * What git saw change in the agent's copy when the console took the return in. Never from the
   * agent.
   */
  scopeNote?: string;
}

/** How many files git saw the agent change. Undefined if its `scopeNote` doesn't tell. */
export function filesSeenChanged(scopeNote = ""): number | undefined {
  const count = /^(?:observed|VIOLATION|out-of-scope)\D+(\d+) /.exec(scopeNote)?.[1];
  return count === undefined ? undefined : Number(count);
}

export const ASSIGNMENT_STATUSES = ["assignment_unbound", "former_assignee"] as const;
type AssignmentStatus = (typeof ASSIGNMENT_STATUSES)[number];

/** Why a return is on the record but doesn't count as the answer to the current assignment. */
export interface WithheldFields {
  /** The State that the return claimed. */
  originalState: string;
  assignmentStatus: AssignmentStatus;
  returningAgent: string;
  assignedAgent: string;
  /** The record of the assignment that the return was compared with. */
  assignmentRecordId: string;
  /** One sentence for the operator. */
  mismatchReason: string;
}

interface AnsweredDispatch {
  dispatchId?: string | undefined;
  agent?: string | undefined;
  declaredAgent?: string | undefined;
  assignmentRecordId?: string | undefined;
}

/**
 * The dispatch that a withheld return answers. If it names none, it was compared with the one that
 * its agent had then. That tells nothing if the block names another agent than the file.
 */
export function dispatchAnsweredBy({
  dispatchId,
  agent = "",
  declaredAgent = agent,
  assignmentRecordId,
}: AnsweredDispatch): string | undefined {
  const isOneAgent = safeAgentSlug(declaredAgent) === safeAgentSlug(agent);
  return dispatchId ?? (isOneAgent ? assignmentRecordId : undefined);
}

interface ReturnClaim extends AnsweredDispatch {
  state?: string | undefined;
  agentAttribution?: string | undefined;
  originalState?: string | undefined;
  assignmentStatus?: string | undefined;
}

/**
 * The State that a return claims, or undefined if the operator has to decide whose return it is.
 * The record withholds returns in packets that name their dispatch, because anybody can write to a
 * packet. But nobody else can have a claim to the agent's own last dispatch, so a return that answers
 * it counts.
 */
export function stateClaimedBy(
  { state, agentAttribution, originalState, assignmentStatus, ...answered }: ReturnClaim,
  lastDispatchId: string | undefined,
): string | undefined {
  if (assignmentStatus === undefined) return reportedState(state, agentAttribution);
  const dispatchId = dispatchAnsweredBy(answered);
  const isOwn =
    assignmentStatus === "assignment_unbound" &&
    dispatchId !== undefined &&
    dispatchId === lastDispatchId;
  return isOwn ? originalState : undefined;
}

/**
 * The State that an agent reports. The operator pastes what it has ended with, so `READY` means there
 * that its work is done.
 */
export function reportedState<Said extends string | undefined>(state: Said, by: unknown) {
  const isDone = state === "READY" && by === "manual_operator";
  return isDone ? "RETURNED_UNREVIEWED" : state;
}

const PROGRESS_STATES: ReadonlySet<string> = new Set<StateRead>([
  "IN_PROGRESS",
  "READY",
  "PROPOSED",
]);

/** An agent that reports one of these States hasn't returned its work. */
export function isProgressNote(claimedState: string): boolean {
  return PROGRESS_STATES.has(claimedState.trim().toUpperCase());
}

/** A claim found in a repository's report folder. It never counts as a return. */
export interface ReportEvidenceRecord extends ReportedSignal {
  type: "report_evidence";
  claimedState: string;
  claimedAgent: string;
  claimedDispatchId?: string;
}

/** A withheld return as the operator sees it. Most come from an agent that has lost the task. */
export interface FormerAssigneeReturn extends ReportedSignal, WithheldFields, ChainPlace {
  type: "agent_signal";
  state: typeof NEEDS_OPERATOR;
  agent: string;
  sourceKind: SignalSourceKind;
  dispatchId?: string;
  agentAttribution?: AgentAttribution;
  declaredAgent?: string;
}

/**
 * An agent tried to return, but left some of the template's own text in its block, so it doesn't
 * count.
 */
export interface UnfilledReturn {
  taskId: string;
  agent: string;
  /** The keys of the lines that the agent didn't fill in. */
  lines: readonly string[];
}

type SignalDeferralAxis = "candidates" | "files" | "bytes" | "reportRoots" | "appends";

/** What a read of the board left for the next one, and why. */
export interface SignalDeferral {
  axis: SignalDeferralAxis;
  /** The limit that was reached. */
  limit: number;
  deferred: number;
  detail: string;
}

/** The result of reading the agents' returns from a board. */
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
  /**
   * Why nothing was put on the record, as part of a sentence. Set when the board can't be written.
   */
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

/** An agent's return that the operator pasted. */
export interface ManualReturnRequest {
  boardFolderPath: string;
  projectId: string;
  taskId: string;
  /** The agent's exact id in the board's agent list. */
  agentId: string;
  /** The agent's label as it was shown. */
  agent: string;
  body: string;
  /** The dispatch that the return answers, according to the operator. */
  dispatchId?: string;
  /** Used only when the text holds no signal block for the task. */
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
      /** The file was longer than the part that was read. */
      truncated: boolean;
    }
  | { ok: false; error: string };
