import { type GitAnswer, readAs } from "./answers.js";
import { askGit, type GitOptions } from "./runner.js";

/**
 * The branch of a folder, which may not have a commit yet. `HEAD` when no branch is checked out.
 */
export async function currentBranch(folder: string, options?: GitOptions): Promise<GitAnswer> {
  const answer = await askGit(folder, ["branch", "--show-current"], options);
  return readAs(answer, (text) => text.trim() || "HEAD");
}
