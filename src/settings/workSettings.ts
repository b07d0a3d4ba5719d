import { getTavrinBridge } from "../lib/bridge.js";
import { pathName } from "../lib/pathName.js";
import { readStored, writeStored } from "../lib/storedValues.js";

/** What the page keeps for the operator about the way he works. */

const DEFAULT_REPO_KEY = "corvane.sandboxRepoPath";
const API_MODE_KEY = "corvane.apiMode";

/** The repository of which agents get a copy, unless a dispatch names another. */
export function readDefaultRepoPath(): string | null {
  return readStored(DEFAULT_REPO_KEY)?.trim() || null;
}

export const isolatedCopyNote =
  "Agents work in an isolated copy (a git worktree). Your working tree is never touched.";

/** The repository as its folder is called. */
export function repoDisplayName(path: string | null | undefined): string {
  return pathName(path ?? "") || "not chosen";
}

/** An empty path removes the setting. Answers whether the change was kept. */
export function saveDefaultRepoPath(path: string): boolean {
  return writeStored(DEFAULT_REPO_KEY, path.trim() || null);
}

/** Lets the operator choose the default repository. Null: he chose none. */
export async function chooseDefaultRepository(): Promise<string | null> {
  const path = await getTavrinBridge()?.pickSourceTarget({ kind: "repo" });
  if (!path?.trim()) return null;
  if (!saveDefaultRepoPath(path)) {
    throw new Error("The repository could not be remembered on this computer.");
  }
  return path.trim();
}

/** Whose key pays for hosted calls: the operator's own, or prepaid credits. */
type ApiMode = "byo" | "metered";

export function readApiMode(): ApiMode {
  return readStored(API_MODE_KEY) === "byo" ? "byo" : "metered";
}

export function saveApiMode(mode: ApiMode): void {
  writeStored(API_MODE_KEY, mode === "byo" ? mode : null);
}

/** For the next person at this browser. */
export function forgetWorkSettings(): void {
  writeStored(DEFAULT_REPO_KEY, null);
  writeStored(API_MODE_KEY, null);
}
