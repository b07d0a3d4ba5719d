import { type GitAnswer, printedPath, readAs } from "./answers.js";
import { askGit, type GitOptions } from "./runner.js";

/** The top folder of the work tree that contains a folder, as git prints it. */
export async function topFolder(folder: string, options?: GitOptions): Promise<GitAnswer> {
  const answer = await askGit(folder, ["rev-parse", "--show-toplevel"], options);
  return readAs(answer, printedPath);
}

/**
 * The same, but null for a folder that belongs to a repository and not to a work tree, such as
 * `.git`.
 */
export async function workTreeOf(folder: string): Promise<GitAnswer<string | null>> {
  const question = ["rev-parse", "--is-inside-work-tree"];
  const answer = await askGit(folder, [...question, "--show-toplevel"], { called: question });
  // Git then fails at the second part of the question.
  if (!answer.ok && answer.stdout === "false\n") return { ok: true, value: null };
  return readAs(answer, (text) => printedPath(text.replace(/^true\n/, "")));
}
