import { type GitAnswer, printedPath, readAs } from "./answers.js";
import { askGit, type GitOptions } from "./runner.js";

/** The top folder of the work tree that contains a folder, as git prints it. */
export async function topFolder(folder: string, options?: GitOptions): Promise<GitAnswer> {
  const answer = await askGit(folder, ["rev-parse", "--show-toplevel"], options);
  return readAs(answer, printedPath);
}
