import { lstat } from "node:fs/promises";
import type { VerifyCommitStatus } from "../../common/verify/verifyProposal.js";
import { type GitRunResult, makeGitRunner } from "../repository/git.js";
import { examFilePath } from "./examFiles.js";

/** A slow or unmounted share must not hold the page. */
export const askGitBriefly = makeGitRunner(4000);

const VERIFY_REL_GIT = ".corvane/verify.json";

export function saysNotARepository({ code, stderr, timedOut }: GitRunResult): boolean {
  return !timedOut && code !== 0 && /not a git repository/i.test(stderr);
}

/** Whether the last commit holds the verify file as it is in the folder. Never fails. */
export async function readVerifyCommitStatus(root: string): Promise<VerifyCommitStatus> {
  try {
    return await commitStatus(root);
  } catch {
    return "unknown";
  }
}

async function commitStatus(root: string): Promise<VerifyCommitStatus> {
  const ask = (...question: string[]) => askGitBriefly(question, root);
  const inside = await ask("rev-parse", "--is-inside-work-tree");
  if (saysNotARepository(inside)) return "not_a_repository";
  if (inside.code !== 0) return "unknown";
  if (inside.stdout.trim() !== "true") return "not_a_repository";

  const head = await ask("rev-parse", "--verify", "--quiet", "HEAD^{commit}");
  if (head.code === 1) return "no_commit";
  // Every later question names this commit, so that one made meanwhile can't mix two answers.
  const commit = head.stdout.trim();
  if (head.code !== 0 || !/^(?:[0-9a-f]{40}|[0-9a-f]{64})$/.test(commit)) return "unknown";

  const tree = await ask("ls-tree", commit, "--", VERIFY_REL_GIT);
  const entry = /^(\d{6}) (\w+) ([0-9a-f]+)\t/.exec(tree.stdout);
  if (tree.code !== 0 || (tree.stdout !== "" && !entry)) return "unknown";
  const status = await ask(
    "--no-optional-locks",
    "status",
    "--porcelain",
    "--untracked-files=all",
    "--ignore-submodules=none",
    "--",
    VERIFY_REL_GIT,
  );
  if (status.code !== 0) return "unknown";
  const isFile = await lstat(examFilePath(root, "verify.json")).then(
    (found) => found.isFile(),
    () => false,
  );
  if (entry) {
    const [, mode, type, committedId] = entry;
    const isPlain = type === "blob" && (mode === "100644" || mode === "100755");
    if (status.stdout !== "" || !isPlain || !isFile) return "changed";
    // No status is no proof: a flag in the index can hide an edit from it.
    const own = await ask("hash-object", "--", VERIFY_REL_GIT);
    if (own.code !== 0) return "unknown";
    return own.stdout.trim() === committedId ? "in_last_commit" : "changed";
  }
  if (!isFile) return "absent";
  const ignored = await ask("check-ignore", "--quiet", VERIFY_REL_GIT);
  if (ignored.code === 0) return "ignored";
  return ignored.code === 1 && !ignored.timedOut ? "not_committed" : "unknown";
}
