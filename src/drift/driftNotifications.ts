/**
 * System notifications about returns that leave their scope, change the same files as another one,
 * or go against a decision.
 */

import { agentPrograms, KNOWN_AGENTS } from "../../common/agents/agentPrograms.js";
import { acceptedStates, isParkedState, type StateRead } from "../../common/board/packet/states.js";
import type { DriftNotificationKind, DriftNotificationRequest } from "../../common/bridge.js";
import { nameOnOpenBoard } from "../agents/agentNames.js";
import { conflictSentence, type FileConflict } from "./fileConflicts.js";
import type { ScopeVerdict } from "./scopeVerdict.js";
import type { DriftFlag } from "./textCheck/decisionDrift.js";

export interface DriftNotification extends DriftNotificationRequest {
  taskId: string;
  projectId?: string;
  kind: DriftNotificationKind;
}

export type AgentLabel = (agent: string) => string;

export const LOCAL_CHECK_TAG = "(local text check — you decide)";
export const REVIEW_NEXT_STEP = "Review its result, then Accept it or Request changes.";
const QUOTE_CHARS = 120;

/** Short names for notifications. Other agents have their name on the board. */
const SHORT_NAMES: ReadonlyMap<string, string> = new Map([
  ...KNOWN_AGENTS.filter((id) => id !== "cursor").map(
    (id) => [id, agentPrograms[id].shortName] as const,
  ),
  ["gemini", "Gemini"],
]);

export function agentShortName(agent: string): string {
  return SHORT_NAMES.get(agent.trim().toLowerCase()) ?? nameOnOpenBoard(agent);
}

/** "Codex'" and "Claude's". */
export function possessive(name: string): string {
  return /[sx]$/i.test(name) ? `${name}'` : `${name}'s`;
}

function clipTrimmed(text: string, limit: number): string {
  const trimmed = text.trim();
  return trimmed.length > limit ? `${trimmed.slice(0, limit - 1).trimEnd()}…` : trimmed;
}

export function scopeViolationNotification(event: {
  taskId: string;
  agentLabel: string;
  verdict: ScopeVerdict;
}): DriftNotification {
  const { taskId, agentLabel, verdict } = event;
  const { fileCount, files, moreFiles, evidence, nextStep } = verdict;
  const count = fileCount ?? files.length + moreFiles;
  const changed = count > 1 ? `${count} files` : "a file";
  return {
    kind: "scope-violation",
    taskId,
    title: `${agentLabel.trim() || "An agent"} changed ${changed} ${taskId} rules out`,
    body: [evidence, nextStep].filter(Boolean).join(" "),
  };
}

/** Clicking the notification opens the task whose return came later. */
export function conflictNotification(
  conflict: FileConflict,
  agentLabel?: AgentLabel,
): DriftNotification {
  const { workspace, paths, sides } = conflict;
  const changed = workspace === "same" ? "changed" : "may have changed";
  const more = paths.length - 1;
  const files = `${more > 0 ? "files" : "file"} — ${paths[0] ?? ""}${more > 0 ? ` and ${more} more` : ""}`;
  const { headline, evidence, nextStep } = conflictSentence(conflict, agentLabel);
  return {
    kind: "conflict",
    taskId: sides[1].taskId,
    title: `Two agents ${changed} the same ${files}`,
    body: `${headline}. ${evidence} ${nextStep}`,
  };
}

// Returns and running agents that go against a recorded decision

export interface DriftResult {
  signalId: string;
  agentId: string;
  taskId: string;
  /** The return's position in the record. Missing if the record can't be trusted. */
  chainPosition?: number;
  /** The text that was checked. */
  returnBody: string;
  /** Never empty. */
  flags: readonly DriftFlag[];
}

export function firstDriftNotification(
  { agentId, taskId, flags }: DriftResult,
  projectId: string,
  agentLabel: AgentLabel = (agent) => agent,
): DriftNotification {
  const whose = possessive(agentLabel(agentId));
  const quote = clipTrimmed(flags[0]?.evidence.decisionQuote ?? "", QUOTE_CHARS);
  const more = flags.length > 1 ? ` (+${flags.length - 1} more)` : "";
  const decisions = flags.length > 1 ? `${flags.length} decisions` : "a decision";
  const against = quote
    ? `a decision you made on ${taskId}: “${quote}”${more}`
    : `${decisions} you made on ${taskId}`;
  return {
    kind: "first-drift",
    taskId,
    projectId,
    title: `${whose} result may go against your decision — ${taskId}`,
    body: `${whose} result may go against ${against} ${LOCAL_CHECK_TAG}. Open the task to review it.`,
  };
}

/** One notification for each task whose agent was reminded of a decision. */
export function escalationNotices(pass: {
  results: readonly DriftResult[];
  remindedSignalIds: ReadonlySet<string>;
  escalatedSignalIds: ReadonlySet<string>;
  projectId: string;
  agentLabel: AgentLabel;
  awaitsReview?: (taskId: string) => boolean;
}): DriftNotification[] {
  const { remindedSignalIds, escalatedSignalIds, awaitsReview = () => true } = pass;
  const first = new Map<string, DriftResult>();
  for (const result of pass.results) {
    const { signalId, taskId, flags } = result;
    const isNews = remindedSignalIds.has(signalId) && !escalatedSignalIds.has(signalId);
    const key = taskId.toUpperCase();
    if (isNews && flags.length > 0 && !first.has(key) && awaitsReview(taskId)) {
      first.set(key, result);
    }
  }
  return [...first.values()].map((result) =>
    firstDriftNotification(result, pass.projectId, pass.agentLabel),
  );
}

export function escalationNotification(escalation: {
  agentLabel?: string;
  laneId: string;
  taskId: string;
  decisionText: string;
  projectId: string;
}): DriftNotification {
  const { laneId, taskId, decisionText, projectId } = escalation;
  const name = escalation.agentLabel || laneId;
  const decision = clipTrimmed(decisionText, QUOTE_CHARS);
  return {
    kind: "escalation",
    taskId,
    projectId,
    title: `${name} may have gone against your decision again — ${taskId}`,
    body: `Even after a reminder, ${possessive(name)} result may go against “${decision}” ${LOCAL_CHECK_TAG}. We've stopped auto-reminding. ${REVIEW_NEXT_STEP}`,
  };
}

export function midFlightNotification(agentLabel: string, taskId: string): DriftNotification {
  return {
    kind: "mid-flight",
    taskId,
    title: `${agentLabel} may be going against your decision — ${taskId}`,
    body: `While it's still running, ${agentLabel} wrote something that may go against a decision you made ${LOCAL_CHECK_TAG}. Open the task to look now.`,
  };
}

/** Whether the work still waits for the operator. Other work needs no notification. */
function awaitsReviewState(state: StateRead | undefined, hasActiveAssignment: boolean): boolean {
  return (
    hasActiveAssignment &&
    state !== undefined &&
    !acceptedStates.has(state) &&
    !isParkedState(state) &&
    state !== "UNKNOWN"
  );
}

/**
 * Returns a function that says whether a task still waits for the operator. Upper and lower case in
 * ids don't matter.
 */
export function createReminderGate(known: {
  trackedTaskIds: readonly string[];
  syncedTaskIds: readonly string[];
  /** Empty if it isn't known who is assigned. */
  assignedTaskIds: readonly string[];
  /** Null if the tasks couldn't be read. */
  packetStates: ReadonlyMap<string, StateRead> | null;
}): (taskId: string) => boolean {
  const idsOf = (ids: readonly string[]) => new Set(ids.map((id) => id.toUpperCase()));
  const followed = idsOf([...known.trackedTaskIds, ...known.syncedTaskIds]);
  const assigned = idsOf(known.assignedTaskIds);
  return (taskId) => {
    const id = taskId.toUpperCase();
    const isActive = followed.has(id) && (assigned.size === 0 || assigned.has(id));
    return awaitsReviewState(known.packetStates?.get(id), isActive);
  };
}
