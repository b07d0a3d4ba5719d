import { type GitAnswer, readAs } from "./answers.js";
import { askGit, type GitOptions } from "./runner.js";

/**
 * The full id of the current commit of a folder. Fails with exit code 1 when there is no commit
 * yet.
 */
export function headCommit(folder: string, options?: GitOptions): Promise<GitAnswer> {
  return commitAt(folder, "HEAD", options);
}

/** The full id of the commit that a revision names. */
export function commitAt(
  folder: string,
  revision: string,
  options?: GitOptions,
): Promise<GitAnswer> {
  return objectAt(folder, revision, "commit", options);
}

/** The id of a commit's content. Commits with the same files have the same tree. */
export function treeAt(folder: string, revision: string, options?: GitOptions): Promise<GitAnswer> {
  return objectAt(folder, revision, "tree", options);
}

async function objectAt(
  folder: string,
  revision: string,
  kind: "commit" | "tree",
  options: GitOptions | undefined,
): Promise<GitAnswer> {
  const question = ["rev-parse", "--verify", "--quiet", `${revision}^{${kind}}`];
  const answer = await askGit(folder, question, options);
  if (!answer.ok && answer.code === 1 && answer.said === "") {
    const detail = `there is no commit ${revision} in ${folder}`;
    return { ...answer, detail, message: detail };
  }
  return readAs(answer, (text) => FULL_ID.exec(text.trim())?.[0]);
}

const FULL_ID = /^(?:[0-9a-f]{40}|[0-9a-f]{64})$/;
