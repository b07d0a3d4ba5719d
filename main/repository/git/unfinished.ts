import { existsSync } from "node:fs";
import path from "node:path";
import { gitFoldersOf } from "./folders.js";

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
