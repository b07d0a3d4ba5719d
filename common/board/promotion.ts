/** Merges one lane's work into the operator's repository. */
export interface PromotionRequest {
  boardFolderPath: string;
  taskId: string;
  /** The lane's agent, by registry id. */
  agentId: string;
  repoPath: string;
  /** Why in spite of the gate. */
  overrideReason?: string;
}

export interface PromotionResult {
  merged: boolean;
  baseBranch: string;
  laneBranch: string;
  /** The commit that was merged, or would have been. */
  laneHead: string;
  mergeCommit: string | null;
  overrideRecorded: boolean;
  gateGreen: boolean;
  /** The merge is on the board's record. */
  chainRecorded: boolean;
  /** Why nothing was merged, or why a merge isn't on the record. */
  note?: string;
  warning?: string;
}
