import type { TypedLine } from "../lib/typedLine.js";

/** A line of `<board>/missions/<missionId>.jsonl`. Members stand in the order of the file. */
type MissionEvent =
  | MissionInitEvent
  | BroadcastEvent
  | OperatorActionEvent
  | AuditInvokedEvent
  | AuditCompletedEvent
  | AuditFailedEvent
  | AuditSkippedEvent;

/**
 * All types of lines in a mission log. Comparing with a misspelt one doesn't compile. The last four
 * are no longer written, but existing logs that contain them are still read.
 */
export type MissionEventType =
  MissionEvent["type"] | "response" | "synth_attach" | "dispatch_status" | "synth_status";

/** One line read from a mission log. */
export type MissionLine = TypedLine<MissionEventType>;

/** The first line of every log. */
export interface MissionInitEvent {
  type: "mission_init";
  missionId: string;
  name: string;
  tenantId: string;
  projectId: string;
  /** The task that the project was made for. Missing in older logs. */
  taskId?: string;
  chainHead: string;
  at: string;
}

export function initOfMission(
  project: { id: string; title: string; taskId?: string },
  missionId: string,
  at: string,
): MissionInitEvent {
  return {
    type: "mission_init",
    missionId,
    name: project.title,
    tenantId: "quellan-local",
    projectId: project.id,
    ...(project.taskId && { taskId: project.taskId }),
    chainHead: "project-shell-bootstrap",
    at,
  };
}

/** A message from the operator to the agents. */
export interface BroadcastEvent {
  type: "broadcast";
  missionId: string;
  transmissionId: string;
  text: string;
  targets: readonly string[];
  bundle: MissionBundle;
  dispatchedAt: string;
  from: "operator";
}

export interface MissionBundle {
  hash: string;
  recordCount: number;
  scope: string;
  isPlaceholder: boolean;
}

interface TransmissionEvent {
  missionId: string;
  /** The broadcast that the event belongs to. */
  transmissionId: string;
  at: string;
}

export interface OperatorActionEvent extends TransmissionEvent {
  type: "operator_action";
  actionId: string;
  label: string;
  actor: "operator";
}

interface AuditInvokedEvent extends TransmissionEvent {
  type: "audit_invoked";
  auditId: string;
  auditorAgent: string;
  targetAgent: string;
  sourceResponseId: string;
}

interface AuditCompletedEvent extends TransmissionEvent {
  type: "audit_completed";
  auditId: string;
  outcome: "escalated" | "auto_resolved";
  findingsCount: number;
  escalatedCount: number;
}

interface AuditFailedEvent extends TransmissionEvent {
  type: "audit_failed";
  auditId: string;
  error: "invocation_failed" | "parse_failed" | "invalid_response";
  message: string;
}

interface AuditSkippedEvent extends TransmissionEvent {
  type: "audit_skipped";
  auditId: string;
  reason: "depth_limit" | "daily_limit" | "mission_limit";
  dailyUsed: number;
  dailyLimit: number;
  missionUsed: number;
  missionLimit: number;
}

/**
 * Carries the log's `mission_init` with every other event, so that the first one can begin the log.
 */
export type AppendMissionEventRequest =
  | { boardFolderPath: string; event: MissionInitEvent }
  | {
      boardFolderPath: string;
      event: Exclude<MissionEvent, MissionInitEvent>;
      init: MissionInitEvent;
    };

/** What a whole log adds up to. */
export interface ReplayedMission {
  id: string;
  name: string;
  tenantId: string;
  projectId: string;
  taskId?: string;
  chainHead: string;
  /** In the order in which they were sent. */
  transmissions: MissionTransmission[];
}

export interface MissionTransmission {
  id: string;
  kind: "broadcast";
  text: string;
  targets: string[];
  bundle: MissionBundle;
  /** By agent id. */
  responses: Record<string, MissionResponse>;
  dispatchedAt: string;
  from: string;
  dispatchStatus: string;
  dispatchError?: string;
  synthesized?: SynthesizedResponse;
  synthStatus?: string;
  synthError?: string;
  actions?: MissionAction[];
  /** By audit id. */
  audits?: Record<string, MissionAudit>;
}

export interface MissionResponse {
  id: string;
  agent: string;
  state: "responded";
  body: string;
  findings: unknown[];
  ctxUtilization?: number;
  respondedAt: string;
}

export interface SynthesizedResponse {
  id: string;
  body: string;
  respondedAt: string;
  score?: { overall?: number };
  findings: unknown[];
}

interface MissionAction {
  id: string;
  label: string;
  actor: string;
  at: string;
}

export interface MissionAudit {
  id: string;
  auditorAgent: string;
  targetAgent: string;
  sourceResponseId: string;
  invokedAt: string;
  state: "invoked" | "completed" | "failed" | "skipped";
  completedAt?: string;
  outcome?: string;
  findingsCount?: number;
  escalatedCount?: number;
  failedAt?: string;
  error?: string;
  errorMessage?: string;
  skippedAt?: string;
  reason?: string;
  dailyUsed?: number;
  dailyLimit?: number;
  missionUsed?: number;
  missionLimit?: number;
}

export interface MissionListEntry {
  missionId: string;
  mtimeMs: number;
}
