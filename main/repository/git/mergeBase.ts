import { type GitAnswer, readAs } from "./answers.js";
import { askGit, type GitOptions } from "./runner.js";

/** The newest common ancestor of two commits. Fails when they have none. */
export async function mergeBase(
  folder: string,
  one: string,
  other: string,
  options?: GitOptions,
): Promise<GitAnswer> {
  const answer = await askGit(folder, ["merge-base", one, other], {
    realHistory: true,
    ...options,
  });
  return readAs(answer, (text) => text.trim() || undefined);
}
