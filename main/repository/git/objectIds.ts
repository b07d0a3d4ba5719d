import { type GitAnswer, readAs } from "./answers.js";
import { FULL_ID } from "./headCommit.js";
import { askGit, type GitOptions } from "./runner.js";

/**
 * The full ids of what several revisions name, such as `HEAD^{tree}`. Null for each that names
 * nothing.
 */
export async function objectIds(
  folder: string,
  revisions: readonly string[],
  options?: GitOptions,
): Promise<GitAnswer<(string | null)[]>> {
  // No name contains a line feed, after which git would expect the next revision.
  const input = revisions.map((revision) => `${revision.replaceAll("\n", " ")}\n`).join("");
  const question = ["cat-file", "--batch-check=%(objectname)"];
  const answer = await askGit(folder, question, { ...options, input });
  return readAs(answer, (text) => {
    const lines = text.split("\n");
    return revisions.map((_, at) => FULL_ID.exec(lines[at] ?? "")?.[0] ?? null);
  });
}
