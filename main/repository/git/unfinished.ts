import { existsSync } from "node:fs";
import { stat } from "node:fs/promises";
import path from "node:path";
import { readRegularFile } from "../../platform/regularFiles.js";
import { gitFoldersOf } from "./folders.js";
import { askGit } from "./runner.js";

/** What git has begun in a work tree and not ended yet. */
type Unfinished = "rebase" | "merge" | "cherry-pick" | "revert";

/** Git's own marks. A rebase can leave the others too. */
const MARKS: readonly [mark: string, operation: Unfinished][] = [
  ["rebase-merge", "rebase"],
  ["rebase-apply/rebasing", "rebase"],
  ["MERGE_HEAD", "merge"],
  ["CHERRY_PICK_HEAD", "cherry-pick"],
  ["REVERT_HEAD", "revert"],
];

export async function unfinishedOperation(top: string): Promise<Unfinished | null> {
  const { own } = await gitFoldersOf(top);
  return MARKS.find(([mark]) => existsSync(path.join(own, mark)))?.[1] ?? null;
}

/**
 * The tree of the newest merge that git wrote into a work tree. Git notes it before the hooks of the
 * merge's commit run, and everything else about the merge only afterwards. It can stay behind when
 * other commands have ended, so who asks about one merge says when that began.
 */
export async function newestMergedTree(top: string, since = 0): Promise<string | null> {
  const { own } = await gitFoldersOf(top);
  const note = path.join(own, "AUTO_MERGE");
  const noted = await readRegularFile(note, "utf8").catch(() => "");
  const { mtimeMs } = await stat(note).catch(() => ({ mtimeMs: 0 }));
  return (mtimeMs >= since && noted.trim()) || null;
}

/** Whether somebody has squashed a branch there (`git merge --squash`), and not committed it yet. */
export async function isSquashBegun(top: string): Promise<boolean> {
  const { own } = await gitFoldersOf(top);
  return existsSync(path.join(own, "SQUASH_MSG"));
}

/** The message for the commit of an unfinished operation. Empty if there is none. */
export async function unfinishedMessage(top: string): Promise<string> {
  const { own } = await gitFoldersOf(top);
  return await readRegularFile(path.join(own, "MERGE_MSG"), "utf8").catch(() => "");
}

/** The commits that an unfinished merge brings in. */
export async function mergedHeads(top: string): Promise<string[]> {
  const { own } = await gitFoldersOf(top);
  const noted = await readRegularFile(path.join(own, "MERGE_HEAD"), "utf8").catch(() => "");
  return noted.split("\n").filter((line) => line !== "");
}

/**
 * Ends a merge whose commit is made already. Git still counts it as begun when it was killed at the
 * very end, and then refuses every other merge.
 */
export async function endCommittedMerge(top: string): Promise<void> {
  const merged = await mergedHeads(top);
  if (merged.length === 0) return;
  for (const commit of merged) {
    const ask = ["merge-base", "--is-ancestor", commit, "HEAD"];
    if (!(await askGit(top, ask, { realHistory: true })).ok) return;
  }
  await askGit(top, ["merge", "--quit"]);
}
