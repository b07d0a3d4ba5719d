/**
 * A plan runs several tasks of a board, each with its own agent and after the tasks that it depends
 * on.
 */

/**
 * Holds only what is planned. The progress of each step is derived from the record and the runs.
 */
export interface OrchestrationPlan {
  version: 1;
  planId: string;
  createdAt: string;
  maxAttempts: number;
  steps: PlanStep[];
}

export interface PlanStep {
  taskId: string;
  agentId: string;
  dependsOn: string[];
  /** Oldest first. */
  attempts: PlanAttempt[];
}

export interface PlanAttempt {
  /** Counted from 1. */
  attempt: number;
  at: string;
  /** Whether the run is known to have started. */
  outcome: "started" | "unclear";
  runId: string | null;
  note: string;
}

type StepState =
  | "accepted"
  | "verified"
  | "needs-attention"
  | "unknown-after-restart"
  | "running"
  | "returned"
  | "failed"
  | "waiting"
  | "ready";

export interface StepStatus {
  state: StepState;
  retryable: boolean;
  reason: string;
}

export interface CreatePlanRequest {
  boardFolderPath: string;
  steps: { taskId: string; agentId: string; dependsOn: string[] }[];
  maxAttempts?: number;
}

export interface RecordAttemptRequest {
  boardFolderPath: string;
  planId: string;
  taskId: string;
  outcome: "started" | "unclear";
  runId?: string;
  note?: string;
}

type Refused = { status: "error"; reason: string } | { status: "disabled" };

export type CreatePlanResult = { status: "created"; planId: string } | Refused;
export type RecordAttemptResult = { status: "recorded" } | Refused;
export type OrchestrationStatus =
  | {
      status: "ok";
      planId: string;
      createdAt: string;
      maxAttempts: number;
      steps: (PlanStep & StepStatus)[];
      /** The tasks that can be started now. */
      startable: string[];
      chainVerified: boolean;
    }
  | { status: "none" }
  | Refused;
