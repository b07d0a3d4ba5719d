/**
 * An isolated copy to look at. With the board and task that it was made for, its changes are counted
 * from the commit at which the lane began; otherwise from where its branch seems to have left another.
 */
export interface LaneCopyRequest {
  workspacePath: string;
  boardFolderPath?: string;
  taskId?: string;
}

/** What a merge of an isolated copy would change, and what the copy holds beyond its commit. */
export interface LaneDiff {
  schemaVersion: "corvane-lane-diff.v1";
  workspace: string;
  /** `HEAD` when the copy is on no branch. */
  branch: string;
  /** The operator's branch that would get the merge; `HEAD` when he is on none. Null: it's no copy. */
  into: string | null;
  /** The last commit there; null when there is none. */
  base: string | null;
  stat: string;
  /** Every changed and every untracked file once, sorted for reading. */
  files: LaneDiffFile[];
  /** Files in which both branches changed the same lines: the work has to be sent back. */
  conflicts: string[];
  /** Files of which the operator's branch and his folder hold different versions. */
  differing: string[];
  /** Uncommitted changes stand at its end, between `committed/` and `uncommitted/` names. */
  patch: string;
  /** Files are cut in the patch, or left out. */
  truncated: boolean;
  /** Of the whole patch, also when it is cut. Null: git couldn't finish it. */
  patchSha256: string | null;
  uncommitted: boolean;
}

export interface LaneDiffFile {
  path: string;
  /** Git's letter, or `??` for an untracked file. */
  status: string;
  /** The old name of a renamed or copied file. */
  from?: string;
}
