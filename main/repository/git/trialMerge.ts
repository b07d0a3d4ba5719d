import { OLDEST_GIT } from "../../../common/repository/repository.js";
import type { GitAnswer } from "./answers.js";
import { namesIn } from "./lists.js";
import { askGit, type GitOptions, OBSERVE_MAX_BUFFER } from "./runner.js";

export interface TrialMerge {
  /** The tree that the merge would commit. A file with conflicts contains both versions. */
  tree: string;
  /** Files that git can't merge automatically. */
  conflicts: string[];
}

/** Merges two commits without changing any file, index or branch. */
export async function trialMerge(
  folder: string,
  ours: string,
  theirs: string,
  options?: GitOptions,
): Promise<GitAnswer<TrialMerge>> {
  const form = ["--write-tree", "-z", "--name-only", "--no-messages"];
  const question = ["merge-tree", ...form, "--allow-unrelated-histories", ours, theirs];
  const answer = await askGit(folder, question, { atMost: OBSERVE_MAX_BUFFER, ...options });
  if (!answer.ok && answer.code === USAGE) {
    const detail = `telling what a merge would change needs git ${OLDEST_GIT} or newer`;
    return { ...answer, detail, message: detail };
  }
  if (!answer.ok && answer.code !== HAS_CONFLICTS) return answer;
  const text = answer.ok ? answer.value : (answer.stdout ?? "");
  const [tree = "", ...conflicts] = namesIn(text);
  return { ok: true, value: { tree, conflicts } };
}

const HAS_CONFLICTS = 1;
/** Git's exit code for arguments that it doesn't know. */
const USAGE = 129;
