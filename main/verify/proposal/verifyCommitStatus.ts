import { lstat } from "node:fs/promises";
import type { VerifyCommitStatus } from "../../../common/verify/verifyProposal.js";
import { examFilePath } from "../../copies/examFiles.js";
import { saysNoRepository } from "../../repository/git/answers.js";
import { checkedOut } from "../../repository/git/checkedOut.js";
import { askGit } from "../../repository/git/runner.js";

/** Keeps a slow or disconnected network share from blocking the page. */
export const BRIEF_GIT = { timeLimitMs: 4000, keepPart: true };

const VERIFY_REL_GIT = ".corvane/verify.json";

/** Whether the last commit contains the verify file in its current form. Never rejects. */
export async function readVerifyCommitStatus(root: string): Promise<VerifyCommitStatus> {
  try {
    return await commitStatus(root);
  } catch {
    return "unknown";
  }
}

async function commitStatus(root: string): Promise<VerifyCommitStatus> {
  const ask = (...question: string[]) => askGit(root, question, BRIEF_GIT);
  const head = await checkedOut(root, BRIEF_GIT);
  if (!head.ok) return saysNoRepository(head) ? "not_a_repository" : "unknown";
  // All later questions refer to this commit, so that a new commit in between can't mix up the
  // answers.
  const { isWorkTree, commit } = head.value;
  if (!isWorkTree) return "not_a_repository";
  if (commit === null) return "no_commit";

  const tree = await ask("ls-tree", commit, "--", VERIFY_REL_GIT);
  const entry = tree.ok && /^(\d{6}) (\w+) ([0-9a-f]+)\t/.exec(tree.value);
  if (!tree.ok || (tree.value !== "" && !entry)) return "unknown";
  const status = await ask(
    "status",
    "--porcelain",
    "--untracked-files=all",
    "--ignore-submodules=none",
    "--",
    VERIFY_REL_GIT,
  );
  if (!status.ok) return "unknown";
  const isFile = await lstat(examFilePath(root, "verify.json")).then(
    (found) => found.isFile(),
    () => false,
  );
  if (entry) {
    const [, mode, type, committedId] = entry;
    const isPlain = type === "blob" && (mode === "100644" || mode === "100755");
    if (status.value !== "" || !isPlain || !isFile) return "changed";
    // An empty status isn't enough, because a flag in the index can hide an edit.
    const own = await ask("hash-object", "--", VERIFY_REL_GIT);
    if (!own.ok) return "unknown";
    return own.value.trim() === committedId ? "in_last_commit" : "changed";
  }
  if (!isFile) return "absent";
  const ignored = await ask("check-ignore", "--quiet", VERIFY_REL_GIT);
  if (ignored.ok) return "ignored";
  return ignored.code === 1 ? "not_committed" : "unknown";
}
