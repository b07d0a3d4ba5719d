/** The isolated copies of a repository lie in a folder beside it, whose name ends like this. */
export const COPIES_SUFFIX = "-worktrees";

/** The repository whose copy a folder is by its place alone. Null for one that lies elsewhere. */
export function repositoryBesideCopy(copy: string): string | null {
  const folder = /^(.+)[\\/][^\\/]+[\\/]*$/.exec(copy)?.[1] ?? "";
  return folder.endsWith(COPIES_SUFFIX) ? folder.slice(0, -COPIES_SUFFIX.length) : null;
}
