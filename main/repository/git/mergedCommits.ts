import type { GitAnswer } from "./answers.js";
import { objectIds } from "./objectIds.js";
import { askGit, type GitOptions } from "./runner.js";

export interface FoundCommit {
  /** The full id. */
  commit: string;
  /** Whether the operator's branch has it. */
  isMerged: boolean;
}

export interface MergedCommits {
  /** The operator's branch. Null if it is the one that he has checked out, whatever its name. */
  into: string | null;
  /** Its last commit. */
  onto: string;
  /** The folder has the same commit checked out. */
  isCheckedOut: boolean;
  /** By revision. Null if git has no such commit, or no longer. */
  commits: ReadonlyMap<string, FoundCommit | null>;
}

const OPTIONS: GitOptions = {
  timeLimitMs: 5000,
  // A repository that was cloned in part would look for a missing commit on its server.
  variables: { GIT_NO_LAZY_FETCH: "1" },
  realHistory: true,
};

/** By repository and branch. The answer stays true until one of these commits is another one. */
const known = new Map<string, { question: string; unmerged: ReadonlySet<string> }>();

/**
 * The commits that revisions name, and whether the operator's branch contains them: `into` or, if
 * there is no such branch any more, the one that he has checked out. However many there are, git is
 * asked once for their ids, and again only if these are new. Fails before the first commit too.
 */
export async function mergedCommits(
  repository: string,
  into: string | undefined,
  revisions: readonly string[],
): Promise<GitAnswer<MergedCommits>> {
  const asked = ["HEAD", `refs/heads/${into ?? ""}`, ...revisions];
  const answer = await objectIds(
    repository,
    asked.map((revision) => `${revision}^{commit}`),
    OPTIONS,
  );
  if (!answer.ok) return answer;
  const [head, named, ...ids] = answer.value;
  const onto = named ?? head;
  if (!onto) {
    const detail = `there is no commit HEAD in ${repository}`;
    return { ok: false, detail, message: detail, said: "" };
  }
  const present = [...new Set(ids.filter((id) => id !== null))].sort();
  const unmerged = await unmergedOf(repository, into, present, onto);
  if (!unmerged.ok) return unmerged;
  const commits = ids.map((commit, at): [string, FoundCommit | null] => [
    revisions[at] ?? "",
    commit === null ? null : { commit, isMerged: !unmerged.value.has(commit) },
  ]);
  const place = { into: named ? (into ?? null) : null, onto, isCheckedOut: onto === head };
  return { ok: true, value: { ...place, commits: new Map(commits) } };
}

async function unmergedOf(
  repository: string,
  into: string | undefined,
  commits: readonly string[],
  onto: string,
): Promise<GitAnswer<ReadonlySet<string>>> {
  if (commits.length === 0) return { ok: true, value: new Set() };
  const place = JSON.stringify([repository, into]);
  const question = `${commits.join("\n")}\n^${onto}\n`;
  const before = known.get(place);
  if (before?.question === question) return { ok: true, value: before.unmerged };
  const lacking = await askGit(repository, ["rev-list", "--stdin"], {
    ...OPTIONS,
    input: question,
  });
  if (!lacking.ok) return lacking;
  const unmerged = new Set(lacking.value.split("\n"));
  known.set(place, { question, unmerged });
  return { ok: true, value: unmerged };
}
