import { type GitAnswer, printedPath, readAs } from "./answers.js";
import { askGit, type GitOptions } from "./runner.js";

interface WorkTree {
  top: string;
  /** The full ids of the commits, up to the first revision that names none. */
  commits: string[];
}

/** The top folder of the work tree that contains a folder, as git prints it. */
export async function topFolder(folder: string, options?: GitOptions): Promise<GitAnswer> {
  const answer = await askGit(folder, ["rev-parse", "--show-toplevel"], options);
  return readAs(answer, printedPath);
}

/**
 * The work tree that contains a folder, with the commits that revisions name there. Null for a
 * folder that belongs to a repository and not to a work tree, such as `.git`.
 */
export async function workTreeOf(
  folder: string,
  revisions: readonly string[] = [],
): Promise<GitAnswer<WorkTree | null>> {
  const question = ["rev-parse", "--is-inside-work-tree"];
  const commits = revisions.map((revision) => `${revision}^{commit}`);
  const whole = [...question, "--show-toplevel", "--revs-only", ...commits];
  const answer = await askGit(folder, whole, { called: question });
  // Git then fails at the second part of the question.
  if (!answer.ok && answer.stdout === "false\n") return { ok: true, value: null };
  return readAs(answer, (text) => {
    const [, top, ids = ""] = /^true\n(.+?)\n((?:[0-9a-f]{40,64}\n)*)$/s.exec(text) ?? [];
    return top === undefined ? undefined : { top, commits: ids.split("\n").slice(0, -1) };
  });
}
