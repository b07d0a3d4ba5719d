import { orNull } from "./answers.js";
import { objectIds } from "./objectIds.js";
import { askGit, type GitOptions } from "./runner.js";

export interface FoundCommit {
  /** The full id. */
  commit: string;
  /** Whether the checked-out branch has it. */
  isMerged: boolean;
}

interface Found {
  /** The last commit of the checked-out branch. */
  head: string;
  /** By revision. Null if git has no such commit, or no longer. */
  commits: ReadonlyMap<string, FoundCommit | null>;
}

const OPTIONS: GitOptions = {
  timeLimitMs: 5000,
  // A repository that was cloned in part would look for a missing commit on its server.
  variables: { GIT_NO_LAZY_FETCH: "1" },
};

/** By repository. The answer stays true until one of these commits is another one. */
const known = new Map<string, { question: string; unmerged: ReadonlySet<string> }>();

/**
 * The commits that revisions name, and whether the branch that a repository has checked out contains
 * them. However many there are, git is asked once for their ids, and again only if these are new.
 * Null if git can't tell, for example before the first commit.
 */
export async function mergedCommits(
  repository: string,
  revisions: readonly string[],
): Promise<Found | null> {
  const asked = ["HEAD", ...revisions].map((revision) => `${revision}^{commit}`);
  const [head, ...ids] = orNull(await objectIds(repository, asked, OPTIONS)) ?? [];
  if (!head) return null;
  const present = [...new Set(ids.filter((id) => id !== null))].sort();
  const unmerged = await unmergedOf(repository, present, head);
  if (unmerged === null) return null;
  const found = ids.map((commit, at): [string, FoundCommit | null] => [
    revisions[at] ?? "",
    commit === null ? null : { commit, isMerged: !unmerged.has(commit) },
  ]);
  return { head, commits: new Map(found) };
}

async function unmergedOf(
  repository: string,
  commits: readonly string[],
  head: string,
): Promise<ReadonlySet<string> | null> {
  if (commits.length === 0) return new Set();
  const question = `${commits.join("\n")}\n^${head}\n`;
  const before = known.get(repository);
  if (before?.question === question) return before.unmerged;
  const lacking = orNull(
    await askGit(repository, ["rev-list", "--stdin"], { ...OPTIONS, input: question }),
  );
  if (lacking === null) return null;
  const unmerged = new Set(lacking.split("\n"));
  known.set(repository, { question, unmerged });
  return unmerged;
}
