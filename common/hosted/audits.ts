/** One agent audits the response of another. The operator's own programs can be notified. */

export interface AgentAuditRequest {
  taskId: string;
  projectId: string;
  missionId: string;
  /** The broadcast that the response answered. */
  transmissionId: string;
  targetAgent: string;
  targetResponse: string;
  sourceResponseId: string;
  auditorAgent: string;
  taskContext?: string;
  projectContext?: string;
}

/** What the page sends. It names the project itself in place of its id. */
export interface RunAuditRequest extends Omit<AgentAuditRequest, "projectId"> {
  boardFolderPath: string;
  project: { id: string; title?: string };
}

export const FINDING_SEVERITIES = ["low", "medium", "high"] as const;
export const FINDING_CATEGORIES = [
  "factual",
  "hallucination",
  "logic",
  "security",
  "test_gap",
  "evidence_gap",
] as const;

export interface AuditFinding {
  severity: (typeof FINDING_SEVERITIES)[number];
  /** From 0 to 1. */
  confidence: number;
  category: (typeof FINDING_CATEGORIES)[number];
  summary: string;
  rationale: string;
  evidence?: string[];
}

export interface AuditResponse {
  auditor: string;
  target: string;
  findings: AuditFinding[];
  overall: "auto_resolved" | "escalate";
}

export interface AuditUsage {
  /** The day, in UTC. */
  date: string;
  dailyUsed: number;
  dailyLimit: number;
  missionUsed: number;
  missionLimit: number;
}

export type AgentAuditResult =
  | { kind: "skipped"; reason: "depth_limit" | "daily_limit" | "mission_limit"; usage: AuditUsage }
  | {
      kind: "failed";
      auditId: string;
      error: "invocation_failed" | "parse_failed" | "invalid_response";
      message: string;
    }
  | {
      kind: "completed";
      auditId: string;
      response: AuditResponse;
      /** Findings that the operator has to see. */
      escalatedFindings: AuditFinding[];
      outcome: "escalated" | "auto_resolved";
    };

export interface AuditRun {
  result: AgentAuditResult | { kind: "skipped"; reason: "disabled"; usage: null };
  deliveries: DeliveryRecord[];
}

export interface AuditSettings {
  enabled: boolean;
  caps: { maxAuditDepth: number; dailyLimit: number; maxPerMission: number };
  usageToday: { dailyUsed: number; missionsActive: number };
  auditorPair: { auditor: string; target: string };
}

export type AutomationEventType =
  | "audit.invoked"
  | "audit.completed"
  | "audit.failed"
  | "audit.skipped"
  | "authority.decision_needed";

/** A receiver without its signing secret, which the page must not get. */
export interface ListedWebhook {
  id: string;
  name?: string;
  url: string;
  enabled: boolean;
  /** When empty, the receiver gets every event. */
  events: string[];
  createdAt?: string;
  updatedAt?: string;
}

/** The result of sending one event to one receiver. */
export interface DeliveryRecord {
  id: string;
  webhookId: string;
  webhookUrl: string;
  eventId: string;
  eventType: AutomationEventType;
  status: "success" | "failed" | "retry_exhausted" | "skipped_disabled" | "skipped_unsubscribed";
  attempts: number;
  firstAttemptAt: string;
  lastAttemptAt: string;
  lastStatus?: number;
  lastError?: string;
}
