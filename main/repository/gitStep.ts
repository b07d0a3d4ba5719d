import type { GitAnswer } from "./git/answers.js";
import { askGit, type GitOptions } from "./git/runner.js";

/** Staging a large folder takes a while, and hooks may print a lot. */
export const MAKE_STEP = { timeLimitMs: 120_000, keepPart: true };

/** Runs one git command of "Make this a repository". */
export function gitStep(
  folder: string,
  gitArguments: readonly string[],
  options?: Pick<GitOptions, "input" | "onStdout">,
): Promise<GitAnswer> {
  return askGit(folder, gitArguments, { ...MAKE_STEP, ...options });
}
