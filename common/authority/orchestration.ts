/** Several tasks of a board lined up, each for one agent and behind the tasks that it waits for. */

/** Holds what is intended alone: how a step stands is worked out from the record and the runs. */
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
  /** Whether a run was confirmed. */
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
      /** The tasks that may be started now. */
      startable: string[];
      chainVerified: boolean;
    }
  | { status: "none" }
  | Refused;
