import { type GitAnswer, readAs } from "./answers.js";
import { askGit, type GitOptions, tryGit } from "./runner.js";

/**
 * The full id of the current commit of a folder. Fails with exit code 1 when there is no commit
 * yet.
 */
export function headCommit(folder: string, options?: GitOptions): Promise<GitAnswer> {
  return commitAt(folder, "HEAD", options);
}

/** The full id of the commit that a revision names. */
export async function commitAt(
  folder: string,
  revision: string,
  options?: GitOptions,
): Promise<GitAnswer> {
  const question = ["rev-parse", "--verify", "--quiet", `${revision}^{commit}`];
  const answer = await askGit(folder, question, options);
  if (!answer.ok && answer.code === 1 && answer.said === "") {
    const detail = `there is no commit ${revision} in ${folder}`;
    return { ...answer, detail, message: detail };
  }
  return readAs(answer, (text) => FULL_ID.exec(text.trim())?.[0]);
}

/** Whether the current commit has files in this folder. False also where git can't tell. */
export async function holdsCommittedFiles(folder: string): Promise<boolean> {
  return (await tryGit(folder, ["rev-parse", "HEAD:./"])) !== null;
}

export const FULL_ID = /^(?:[0-9a-f]{40}|[0-9a-f]{64})$/;
