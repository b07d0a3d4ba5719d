import { type GitAnswer, readAs } from "./answers.js";
import { askGit, type GitOptions } from "./runner.js";

/** The branch that the current one is set to follow. Fails when there is none. */
export async function upstreamBranch(folder: string, options?: GitOptions): Promise<GitAnswer> {
  const question = ["rev-parse", "--abbrev-ref", "--symbolic-full-name", "@{u}"];
  return readAs(await askGit(folder, question, options), (text) => text.trim() || undefined);
}
