/** A request to merge one lane's work into the operator's repository. */
export interface PromotionRequest {
  boardFolderPath: string;
  taskId: string;
  /** The lane's agent, by its id in the agent list. */
  agentId: string;
  repoPath: string;
  /** The branch that the operator was told. No other one receives the merge. */
  baseBranch?: string;
  /** The reason to override the gate. */
  overrideReason?: string;
}

/** The operator says that his branch has the work that he accepted. */
export type HandMergeRequest = Pick<PromotionRequest, "boardFolderPath" | "taskId" | "agentId">;

export interface PromotionResult {
  merged: boolean;
  baseBranch: string;
  laneBranch: string;
  /** The commit that was merged, or that would have been. */
  laneHead: string;
  mergeCommit: string | null;
  overrideRecorded: boolean;
  gateGreen: boolean;
  /** The merge is on the board's record. */
  chainRecorded: boolean;
  /** Why nothing was merged, or why the merge isn't on the record. */
  note?: string;
  warning?: string;
  /** A command that the warning tells to run, for the operator's terminal. */
  remedy?: string | undefined;
}
