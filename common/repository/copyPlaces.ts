/** The isolated copies of a repository lie in a folder beside it, whose name has this ending. */
export const COPIES_SUFFIX = "-worktrees";

/**
 * The repository to which a copy belongs, judged by its path alone. Null for a folder elsewhere.
 */
export function repositoryBesideCopy(copy: string): string | null {
  const folder = /^(.+)[\\/][^\\/]+[\\/]*$/.exec(copy)?.[1] ?? "";
  return folder.endsWith(COPIES_SUFFIX) ? folder.slice(0, -COPIES_SUFFIX.length) : null;
}

/** The branch of a lane. `laneName` is the task's id, or a variant of it. */
export function laneBranch(agentId: string, laneName: string): string {
  return `${laneBranchFolder(agentId)}/${laneName.toUpperCase()}`;
}

/** The beginning that all branches of an agent share. */
export function laneBranchFolder(agentId: string): string {
  return `${LANE_BRANCHES}${agentId.toLowerCase()}`;
}

const LANE_BRANCHES = "cv/";

/** Such a branch is an agent's, also while the operator has it checked out to look at it. */
export function isLaneBranch(branch: string): boolean {
  return branch.startsWith(LANE_BRANCHES);
}

/**
 * Whether a shell takes a branch's name as it stands. Agents call their branches as they like, and a
 * board's record can name any, while the operator gives commands with them to his shell.
 */
export function isPlainInShell(branch: string): boolean {
  return /^[\p{L}\p{N}_][\p{L}\p{N}\p{M}_./+#@=-]*$/u.test(branch);
}
