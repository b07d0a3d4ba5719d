import { AgentBridgeError } from "../agentBridgeError.js";
import type { GitAnswer } from "./answers.js";
import { currentBranch } from "./currentBranch.js";
import { askGit, type GitOptions } from "./runner.js";

/** What a folder has checked out at one moment. */
export interface CheckedOut {
  /** False inside a `.git` folder and in a bare repository. */
  isWorkTree: boolean;
  /** `HEAD` when no branch is checked out. */
  branch: string;
  /** The full id of the current commit. Null when there is none yet. */
  commit: string | null;
}

/** Fails outside of any repository. */
export async function checkedOut(
  folder: string,
  options?: GitOptions,
): Promise<GitAnswer<CheckedOut>> {
  const question = ["rev-parse", "--is-inside-work-tree"];
  const head = ["--revs-only", "HEAD^{commit}", "--symbolic-full-name", "HEAD"];
  const answer = await askGit(folder, [...question, ...head], { ...options, called: question });
  if (!answer.ok) return answer;
  const [inside, commit = null, name] = answer.value.trim().split("\n");
  const isWorkTree = inside === "true";
  if (name !== undefined) {
    const branch = /^refs\/heads\/(.+)/.exec(name)?.[1] ?? "HEAD";
    return { ok: true, value: { isWorkTree, branch, commit } };
  }
  // Git left out the name, because there is no commit or another reference is called HEAD too.
  const branch = await currentBranch(folder, options);
  return branch.ok ? { ok: true, value: { isWorkTree, branch: branch.value, commit } } : branch;
}

/** Throws when there is no commit yet. */
export function requiredCommit({ commit }: CheckedOut, folder: string): string {
  if (commit !== null) return commit;
  throw new AgentBridgeError(`there is no commit HEAD in ${folder}`);
}
