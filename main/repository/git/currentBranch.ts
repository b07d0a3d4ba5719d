import { type GitAnswer, readAs } from "./answers.js";
import { askGit, type GitOptions } from "./runner.js";

/** The branch that a folder is on, also before its first commit; `HEAD` when it is on none. */
export async function currentBranch(folder: string, options?: GitOptions): Promise<GitAnswer> {
  const answer = await askGit(folder, ["branch", "--show-current"], options);
  return readAs(answer, (text) => text.trim() || "HEAD");
}
