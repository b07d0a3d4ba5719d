/** The isolated copies of a repository lie in a folder beside it, whose name has this ending. */
export const COPIES_SUFFIX = "-worktrees";

/**
 * The repository to which a copy belongs, judged by its path alone. Null for a folder elsewhere.
 */
export function repositoryBesideCopy(copy: string): string | null {
  const folder = /^(.+)[\\/][^\\/]+[\\/]*$/.exec(copy)?.[1] ?? "";
  return folder.endsWith(COPIES_SUFFIX) ? folder.slice(0, -COPIES_SUFFIX.length) : null;
}
