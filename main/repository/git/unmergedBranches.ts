import { tryGit } from "./runner.js";

const HEADS = "refs/heads/";

/**
 * The agents' branches with commits that the checked-out branch lacks, and the last commit of each.
 * Null if git can't tell, for example before the first commit.
 */
export async function unmergedBranches(
  repository: string,
): Promise<ReadonlyMap<string, string> | null> {
  const format = "--format=%(objectname) %(refname)";
  const list = ["for-each-ref", "--no-merged=HEAD", format, `${HEADS}cv/`];
  const refs = await tryGit(repository, list, { timeLimitMs: 5000 });
  if (refs === null) return null;
  const branches = refs.matchAll(/^(\w+) refs\/heads\/(\S+)/gm);
  return new Map(Array.from(branches, ([, commit = "", branch = ""]) => [branch, commit]));
}
