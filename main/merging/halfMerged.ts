import { orNull } from "../repository/git/answers.js";
import { objectIds } from "../repository/git/objectIds.js";
import { askGit } from "../repository/git/runner.js";
import { trialMerge } from "../repository/git/trialMerge.js";
import { isSquashBegun, newestMergedTree } from "../repository/git/unfinished.js";
import { unmergedBranches } from "../repository/git/unmergedBranches.js";

/**
 * Recognises what a merge leaves behind when git is killed while a hook runs before its commit: the
 * merged files, which git then takes for changes of the operator's.
 */

/** Whether exactly the merged work of an agent is staged, and git remembers that a merge wrote it. */
export async function isLaneHalfMerged(repository: string): Promise<boolean> {
  const tree = await newestMergedTree(repository);
  // The operator's own squash leaves the same files, and is his to commit.
  if (tree === null || (await isSquashBegun(repository))) return false;
  const [committed] = orNull(await objectIds(repository, ["HEAD^{tree}"])) ?? [];
  const staged = ["diff-index", "--cached", "--quiet", tree];
  if (committed === tree || !(await askGit(repository, staged)).ok) return false;
  const branches = await unmergedBranches(repository);
  for (const commit of branches?.values() ?? []) {
    const merge = orNull(await trialMerge(repository, "HEAD", commit));
    if (merge?.tree === tree) return true;
  }
  return false;
}
