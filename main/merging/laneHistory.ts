import type { ForeignCommits } from "../../common/verify/laneDiff.js";
import { type CommitView, type CopyAtCommit, withPackedCommit } from "../copies/copyView.js";
import { utf8Name } from "../repository/git/lists.js";
import { type GitOptions, tryGit } from "../repository/git/runner.js";
import { entriesBetween, type MergePreview, previewMerge } from "./mergePreview.js";

/**
 * What the history of a lane does to its merge. Git merges by commits, so work can stay out that the
 * lane contains, and work of others can come in or get lost that the lane never touched.
 */

const REAL_HISTORY: GitOptions = { realHistory: true };

/**
 * Files that the lane changed, but that keep their old state. Git leaves out changes that the branch
 * contained once, even if it has undone them since.
 */
export async function undoneFiles(
  view: CommitView,
  { start, shared, after, conflicts }: MergePreview,
): Promise<string[]> {
  // Before the first merge, the branch and the lane share nothing that the lane did.
  if (start === null || start === shared) return [];
  const arriving = new Set((await entriesBetween(view, start, after)).map(({ name }) => name));
  const changed = (await entriesBetween(view, start, view.commit)).map(({ name }) => name);
  const left = changed.filter((name) => !arriving.has(name)).map(utf8Name);
  return left.filter((name) => !conflicts.includes(name));
}

/** The work of others that a merge of the lane's commit would bring in. */
export async function foreignCommits(
  repository: string,
  into: string,
  commit: string,
): Promise<ForeignCommits> {
  const [refs, upstream] = await Promise.all([
    tryGit(
      repository,
      [
        ...["for-each-ref", `--merged=${commit}`, "--no-merged=HEAD", "--format=%(refname)"],
        ...["refs/heads", "refs/remotes"],
      ],
      REAL_HISTORY,
    ),
    tryGit(repository, ["for-each-ref", "--format=%(upstream)", `refs/heads/${into}`]),
  ]);
  const followed = upstream?.trim() ?? "";
  const count = isForeign(followed) ? await countShared(repository, followed, commit) : 0;
  const branches = (refs ?? "").split("\n").filter((ref) => isForeign(ref) && ref !== followed);
  return {
    upstream: count > 0 ? { name: shortName(followed), count } : null,
    branches: branches.map(shortName),
  };
}

/** Every lane has a branch of its own, and agents take in each other's work. */
function isForeign(ref: string): boolean {
  return ref !== "" && !/^refs\/(?:heads|remotes\/[^/]+)\/(?:cv\/|HEAD$)/.test(ref);
}

function shortName(ref: string): string {
  return ref.replace(/^refs\/(?:heads|remotes)\//, "");
}

/**
 * How many commits both the lane and another branch contain, but not the operator's. None if that
 * branch is gone: the operator's often follows one that was deleted after its merge.
 */
async function countShared(repository: string, ref: string, commit: string): Promise<number> {
  const count = async (...without: string[]) => {
    const ask = ["rev-list", "--count", commit, "--not", "HEAD", ...without];
    return await tryGit(repository, ask, REAL_HISTORY);
  };
  const [all, own] = await Promise.all([count(), count(ref)]);
  return all === null || own === null ? 0 : Number(all) - Number(own);
}

/**
 * Whether a merge would change nothing. That is so after a merge by hand too, even if git doesn't
 * know of it, as after a squash.
 */
export async function isNothingToMerge(copy: CopyAtCommit): Promise<boolean> {
  return await withPackedCommit(copy, async (view) => {
    const merge = await previewMerge(view);
    return merge.changes.length === 0 && (await undoneFiles(view, merge)).length === 0;
  });
}
