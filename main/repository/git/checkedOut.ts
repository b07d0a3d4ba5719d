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
  return await askHead(folder, [], options);
}

interface CheckedOutBeside extends CheckedOut {
  /** The newest common ancestor of the current commit and the other one, if there is any. */
  shared: string | undefined;
}

/** The same, compared with another commit. */
export async function checkedOutBeside(
  folder: string,
  other: string,
): Promise<GitAnswer<CheckedOutBeside>> {
  return await askHead(folder, [`HEAD...${other}`], { realHistory: true });
}

async function askHead(
  folder: string,
  range: readonly string[],
  options?: GitOptions,
): Promise<GitAnswer<CheckedOutBeside>> {
  const question = ["rev-parse", "--is-inside-work-tree"];
  const head = ["--revs-only", "HEAD^{commit}", ...range, "--symbolic-full-name", "HEAD"];
  const answer = await askGit(folder, [...question, ...head], { ...options, called: question });
  if (!answer.ok) return answer;
  const [inside, commit = null, ...lines] = answer.value.trim().split("\n");
  // For a range, git prints both commits, then their common ancestors with this sign.
  const shared = lines.find((line) => line.startsWith("^"))?.slice(1);
  const found = { isWorkTree: inside === "true", commit, shared };
  const name = lines.find((line) => /^(?:HEAD$|refs\/)/.test(line));
  if (name !== undefined) {
    const branch = /^refs\/heads\/(.+)/.exec(name)?.[1] ?? "HEAD";
    return { ok: true, value: { ...found, branch } };
  }
  // Git left out the name, because there is no commit or another reference is called HEAD too.
  const branch = await currentBranch(folder, options);
  return branch.ok ? { ok: true, value: { ...found, branch: branch.value } } : branch;
}

/** Throws when there is no commit yet. */
export function requiredCommit({ commit }: CheckedOut, folder: string): string {
  if (commit !== null) return commit;
  throw new AgentBridgeError(`there is no commit HEAD in ${folder}`);
}
