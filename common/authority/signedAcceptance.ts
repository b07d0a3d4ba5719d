/** Acceptances that the hosted service has signed, and the tasks that they unblock. */

/** What the acceptance is based on. Members stand in the order in which they are sent. */
export interface AcceptanceSigningRequest {
  board_id: string;
  task_id: string;
  agent_id: string;
  dispatch_id: string;
  dispatch_chain_hash: string;
  verify_record_id: string;
  verify_chain_hash: string;
  verified_head: string | null;
  chain_head_hash: string;
  chain_position: number;
}

export interface SignAcceptanceRequest {
  boardFolderPath: string;
  taskId: string;
  agentId?: string;
  workspacePath?: string;
}

export type SignAcceptanceResult =
  | { status: "disabled" }
  | { status: "not_signed"; reason: string; retryable: boolean }
  | {
      status: "recorded";
      recordId: string;
      receiptId: string;
      chainPosition: number;
      warning?: string;
    };

export interface DependencyReleaseRequest {
  boardFolderPath: string;
  tasks: readonly { taskId: string; dependsOn: readonly string[] }[];
}

/** Whether a task may start. Each task that it depends on needs a signed acceptance. */
export interface DependencyRelease {
  taskId: string;
  /** No dependency blocks the task. */
  released: boolean;
  blockers: { taskId: string; reason: string }[];
}

export type DependencyReleaseResult =
  { ok: true; releases: DependencyRelease[] } | { ok: false; reason: string };
