/**
 * An isolated copy to look at. With the board and task that it was made for, its changes are counted
 * from the commit at which the lane began; otherwise from where its branch seems to have left another.
 */
export interface LaneCopyRequest {
  workspacePath: string;
  boardFolderPath?: string;
  taskId?: string;
}

/** What an agent changed in its isolated copy, committed or not. */
export interface LaneDiff {
  schemaVersion: "corvane-lane-diff.v1";
  workspace: string;
  /** `HEAD` when the copy is on no branch. */
  branch: string;
  /** The commit where the copy's branch began; null when none was found. */
  base: string | null;
  stat: string;
  /** Every changed and every untracked file once, sorted for reading. */
  files: LaneDiffFile[];
  patch: string;
  /** The patch is longer than what is shown. */
  truncated: boolean;
  /** Of the whole patch, also when it is cut. */
  patchSha256: string;
  uncommitted: boolean;
}

export interface LaneDiffFile {
  path: string;
  /** Git's letter, or `??` for an untracked file. */
  status: string;
  /** The old name of a renamed or copied file. */
  from?: string;
}
