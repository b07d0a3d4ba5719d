import { tryGit } from "./runner.js";

const HEADS = "refs/heads/";

/**
 * The agents' branches with commits that the checked-out branch lacks. Null if git can't tell, for
 * example before the first commit.
 */
export async function unmergedBranches(repository: string): Promise<ReadonlySet<string> | null> {
  const list = ["for-each-ref", "--no-merged=HEAD", "--format=%(refname)", `${HEADS}cv/`];
  const refs = await tryGit(repository, list, { timeLimitMs: 5000 });
  if (refs === null) return null;
  return new Set(refs.split(/\r?\n/).map((ref) => ref.slice(HEADS.length)));
}
