import { type GitAnswer, readAs } from "./answers.js";
import { askGit, type GitOptions } from "./runner.js";

/** Whether a folder lies in a repository's work tree. Fails outside of any repository. */
export async function isWorkTree(
  folder: string,
  options?: GitOptions,
): Promise<GitAnswer<boolean>> {
  const answer = await askGit(folder, ["rev-parse", "--is-inside-work-tree"], options);
  return readAs(answer, (text) => text.trim() === "true");
}
