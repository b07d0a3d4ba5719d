import { useSyncExternalStore } from "react";
import { DEFAULT_REPO_KEY } from "../../common/shell/pageValues.js";
import { getTavrinBridge } from "./bridge.js";
import { pathName } from "./pathName.js";
import { readStored, writeStored } from "./storedValues.js";

/** Settings about the operator's work that the page stores. */

const API_MODE_KEY = "corvane.apiMode";

/** The repository that agents get a copy of, unless a dispatch names another. */
export function readDefaultRepoPath(): string | null {
  return readStored(DEFAULT_REPO_KEY)?.trim() || null;
}

export const isolatedCopyNote =
  "Agents work in an isolated copy (a git worktree). Your working tree is never touched.";

/** The name of the repository's folder. */
export function repoDisplayName(path: string | null | undefined): string {
  return pathName(path ?? "") || "not chosen";
}

const readers = new Set<() => void>();

/** The same for a component, which then follows each change. */
export function useDefaultRepoPath(): string | null {
  return useSyncExternalStore(followDefaultRepo, readDefaultRepoPath);
}

function followDefaultRepo(read: () => void): () => void {
  readers.add(read);
  return () => readers.delete(read);
}

/** An empty path removes the setting. Returns false if the change couldn't be stored. */
export function saveDefaultRepoPath(path: string): boolean {
  const isStored = writeStored(DEFAULT_REPO_KEY, path.trim() || null);
  for (const read of readers) read();
  return isStored;
}

/** Lets the operator choose the default repository. Null if he cancels. */
export async function chooseDefaultRepository(): Promise<string | null> {
  const path = await getTavrinBridge()?.pickSourceTarget({ kind: "repo" });
  if (!path?.trim()) return null;
  if (!saveDefaultRepoPath(path)) {
    throw new Error("The repository could not be remembered on this computer.");
  }
  return path.trim();
}

/** Who pays for hosted calls: `byo` uses the operator's own key, `metered` prepaid credits. */
type ApiMode = "byo" | "metered";

export function readApiMode(): ApiMode {
  return readStored(API_MODE_KEY) === "byo" ? "byo" : "metered";
}

export function saveApiMode(mode: ApiMode): void {
  writeStored(API_MODE_KEY, mode === "byo" ? mode : null);
}

/** Called when somebody else will use this browser. */
export function forgetWorkSettings(): void {
  saveDefaultRepoPath("");
  writeStored(API_MODE_KEY, null);
}
