import { namesInWords } from "./namesInWords.js";

/**
 * Asks for the changes in an isolated copy. When the board and task are given, they are counted
 * from the commit at which the lane began, otherwise from where its branch seems to have left
 * another one.
 */
export interface LaneCopyRequest {
  workspacePath: string;
  boardFolderPath?: string;
  taskId?: string;
}

/**
 * What merging an isolated copy would change or, with a conflict, what its agent has changed. And what
 * the copy holds beyond its last commit.
 */
export interface LaneDiff {
  schemaVersion: "corvane-lane-diff.v1";
  workspace: string;
  /** `HEAD` when the copy is on no branch. */
  branch: string;
  /** The copy's current commit, which the operator sees here. */
  commit: string;
  /** The lane's branch, which a merge takes, if it lacks this commit and can be moved there. */
  toMoveHere?: string;
  /** The operator's branch has other checks, which a request for changes brings into the copy. */
  hasOtherChecks?: true;
  /**
   * The operator's branch, into which the work would be merged. `HEAD` when he is on no branch,
   * null when the folder isn't a copy.
   */
  into: string | null;
  /** The branch that he had checked out when the copy was made, if it is known. */
  madeOn?: string | undefined;
  /**
   * The commit with which the work is compared: the last one of that branch, or with a conflict the
   * newest that both have in common. Null when the branch has none.
   */
  base: string | null;
  /** The last commit of that branch; null when it has none. */
  onto: string | null;
  stat: string;
  /** Each changed or untracked file once: first those that existed before, then the new ones. */
  files: LaneDiffFile[];
  /** A merge would bring nothing: what the agent changed isn't committed, if there is anything. */
  bringsNothing: boolean;
  /** Files in which both branches changed the same lines, so that the work has to be sent back. */
  conflicts: string[];
  /** Files of the operator's branch that his folder may never have had. */
  differing: string[];
  /**
   * The commit at which the operator's branch was before something else moved it to this work, or
   * null.
   */
  movedFrom: string | null;
  /** Set if git can't merge the two, because one side has replaced the commit that they shared. */
  replacedStart?: ReplacedStart;
  /** Files that the lane changed, but that a merge leaves out, because the branch undid them once. */
  undone: string[];
  foreign: ForeignCommits;
  /**
   * New files come after the others, and uncommitted changes come last. Their files are named
   * `committed/…` and `uncommitted/…`.
   */
  patch: string;
  /** The patch was shortened or leaves files out. */
  truncated: boolean;
  /**
   * The hash of the complete patch, even when it was shortened. Null when git couldn't finish it.
   */
  patchSha256: string | null;
  uncommitted: boolean;
  /** Their files, without what checks and tools wrote. */
  uncommittedFiles: string[];
  /**
   * Submodules at a commit that exists only in the copy. Empty if there are other uncommitted
   * changes, since those come first.
   */
  unpushed: string[];
  /** What tools and checks wrote, and a commit of all uncommitted changes must leave out. */
  toLeaveOut: string[];
}

/** The first commit of a repository was replaced, as `git commit --amend` does. */
export interface ReplacedStart {
  by: "operator" | "agent";
  /** They give the two a commit in common again. Git's arguments, for the copy. */
  commands: string[];
}

export interface LaneDiffFile {
  path: string;
  /** Git's status letter, or `??` for an untracked file. */
  status: string;
  /** The old name of a renamed or copied file. */
  from?: string;
}

export function isNewFile({ status }: LaneDiffFile): boolean {
  return status === "A" || status === "??";
}

/** Work of others that a lane contains and the operator's branch lacks. */
export interface ForeignCommits {
  /** Commits of the branch that the operator's follows, which he hasn't pulled yet. */
  upstream: { name: string; count: number } | null;
  /** Other branches that a merge would bring in whole. */
  branches: string[];
}

/**
 * Says that submodules are at commits that nobody could get after a merge, and how to push them to a
 * branch of this name. Without a full stop.
 */
export function unpushedText(submodules: readonly string[], branch: string): string {
  const names = namesInWords(submodules);
  const [are, place] =
    submodules.length === 1 ? ["is at a commit", names] : ["are at commits", "each of them"];
  return `${names} ${are} that only this copy has — “git ${pushOf(branch)}” in ${place} there pushes it, and then run the checks again`;
}

/** Pushes the commit of a submodule. Git's arguments. */
export function pushOf(branch: string): string {
  return `push origin HEAD:refs/heads/${branch}`;
}

/** For the operator, whose branch something else moved to the lane's work. Without a full stop. */
export function movedBranchText(branch: string, before: string): string {
  return `${branch} holds commits of this task that your folder lacks, so something else moved it there — “git reset --soft ${before.slice(0, 8)}” moves it back and leaves your files as they are`;
}

/** Without a full stop. */
export function unpulledText({ name, count }: NonNullable<ForeignCommits["upstream"]>): string {
  const [commits, them] = count === 1 ? ["1 commit", "it"] : [`${count} commits`, "them"];
  return `the work also contains ${commits} of ${name}. Look at ${them} and pull first`;
}
