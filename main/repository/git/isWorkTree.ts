import { type GitAnswer, readAs } from "./answers.js";
import { askGit, type GitOptions } from "./runner.js";

/** Whether a folder belongs to a repository's files. Fails outside every repository. */
export async function isWorkTree(
  folder: string,
  options?: GitOptions,
): Promise<GitAnswer<boolean>> {
  const answer = await askGit(folder, ["rev-parse", "--is-inside-work-tree"], options);
  return readAs(answer, (text) => text.trim() === "true");
}
