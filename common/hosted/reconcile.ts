import type { HostedResult } from "./hosted.js";

/** Whether an agent's own words agree with what its work shows. */
export interface ReconcileRequest {
  boardFolderPath: string;
  taskId: string;
  agentId: string;
  workspacePath: string;
  /** The return's report. */
  reportPath?: string;
  /** Judged when no report can be read. */
  narrative?: string;
}

export interface Divergence {
  claim: string;
  label: "neutral" | "contradicts";
  method: string;
  rationale?: string;
}

export interface ReconcileResponse {
  method: string;
  note: string;
  divergences: readonly Divergence[];
  claimMethod: string;
  claimsSent: number;
  /** Of the evidence that was sent. */
  evidenceSha256: string;
}

export type ReconcileAnswer = HostedResult<{ response: ReconcileResponse }, "assembly_error">;
