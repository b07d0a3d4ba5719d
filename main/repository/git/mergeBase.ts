import { type GitAnswer, readAs } from "./answers.js";
import { askGit } from "./runner.js";

/** The newest commit from which both come. Fails when they share none. */
export async function mergeBase(folder: string, one: string, other: string): Promise<GitAnswer> {
  const answer = await askGit(folder, ["merge-base", one, other], { realHistory: true });
  return readAs(answer, (text) => text.trim() || undefined);
}
