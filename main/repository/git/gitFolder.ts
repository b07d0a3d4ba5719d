import path from "node:path";
import { type GitAnswer, printedPath, readAs } from "./answers.js";
import { askGit, type GitOptions } from "./runner.js";

/** Where git keeps the records of a work tree alone. */
export async function ownGitFolder(folder: string, options?: GitOptions): Promise<GitAnswer> {
  return readAs(await askGit(folder, ["rev-parse", "--absolute-git-dir"], options), printedPath);
}

/** Where git keeps the records that all work trees of a repository share. */
export async function sharedGitFolder(folder: string, options?: GitOptions): Promise<GitAnswer> {
  const question = ["rev-parse", "--path-format=absolute", "--git-common-dir"];
  return readAs(await askGit(folder, question, options), printedPath);
}

/** Whether a folder lies among git's own records. Fails outside every repository. */
export async function isInGitFolder(
  folder: string,
  options?: GitOptions,
): Promise<GitAnswer<boolean>> {
  const answer = await askGit(folder, ["rev-parse", "--is-inside-git-dir"], options);
  return readAs(answer, (text) => text.trim() === "true");
}

/** Where git keeps files of its own, as absolute paths in the order asked. */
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
