import path from "node:path";
import { type GitAnswer, printedPath, readAs } from "./answers.js";
import { askGit, type GitOptions } from "./runner.js";

/** The git folder that all work trees of a repository share. */
export async function sharedGitFolder(folder: string, options?: GitOptions): Promise<GitAnswer> {
  const question = ["rev-parse", "--path-format=absolute", "--git-common-dir"];
  return readAs(await askGit(folder, question, options), printedPath);
}

/**
 * The top folder of the work tree that contains a folder, and the git folder that all work trees
 * share. These are the only two lines, unless a path contains a line feed.
 */
export async function topAndSharedGitFolder(
  folder: string,
  options?: GitOptions,
): Promise<GitAnswer<string[]>> {
  const shared = ["--path-format=absolute", "--git-common-dir"];
  const answer = await askGit(folder, ["rev-parse", "--show-toplevel", ...shared], options);
  return readAs(answer, (text) => text.replace(/\n$/, "").split("\n"));
}

/** Whether a folder lies inside a `.git` folder. Fails outside of any repository. */
export async function isInGitFolder(
  folder: string,
  options?: GitOptions,
): Promise<GitAnswer<boolean>> {
  const answer = await askGit(folder, ["rev-parse", "--is-inside-git-dir"], options);
  return readAs(answer, (text) => text.trim() === "true");
}

/** The absolute paths of git's own files, in the given order. */
export async function gitFilePaths(
  folder: string,
  names: readonly string[],
  options?: GitOptions,
): Promise<GitAnswer<string[]>> {
  const question = ["rev-parse", ...names.flatMap((name) => ["--git-path", name])];
  return readAs(await askGit(folder, question, options), (text) => {
    const lines = text.split("\n").map((line) => line.trim());
    return lines.filter((line) => line !== "").map((line) => path.resolve(folder, line));
  });
}
