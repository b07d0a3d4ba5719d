import { required } from "./answers.js";
import { askGit } from "./runner.js";

/** Whether a commit is part of a revision's history. Throws git's error message if it can't tell. */
export async function containsCommit(
  repository: string,
  revision: string,
  commit: string,
): Promise<boolean> {
  const ask = ["merge-base", "--is-ancestor", commit, revision];
  const answer = await askGit(repository, ask, { realHistory: true });
  if (!answer.ok && answer.code === 1) return false;
  required(answer);
  return true;
}
