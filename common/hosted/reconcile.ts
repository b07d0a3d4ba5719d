import type { HostedResult } from "./hosted.js";

/** Compares what an agent says about its work with what the work shows. */
export interface ReconcileRequest {
  boardFolderPath: string;
  taskId: string;
  agentId: string;
  workspacePath: string;
  /** The path of the agent's report. */
  reportPath?: string;
  /** The agent's own account, used when no report can be read. */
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
  /** The service takes only so many, so nobody checked these. */
  claimsNotSent: number;
  /** How many secrets were removed from the agent's words. */
  passagesRemoved: number;
  /** SHA-256 of the evidence that was sent. */
  evidenceSha256: string;
}

export type ReconcileAnswer = HostedResult<{ response: ReconcileResponse }, "assembly_error">;
