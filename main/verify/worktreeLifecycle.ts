import { writeFile } from "node:fs/promises";
import path from "node:path";
import { isJsonObject, parseJson } from "../../common/json.js";
import { isPathInside } from "../platform/paths.js";
import { ownBootedAtMs } from "../platform/processFacts.js";
import { readRegularFile } from "../platform/regularFiles.js";
import { tryGit } from "./bridgeGit.js";

/** How isolated copies are marked as ours, and which ones git knows. */

/** Whether a path lies in a folder, or is it, by their texts alone. */
export function isInsideDir(candidate: string, folder: string): boolean {
  return isPathInside(path.resolve(candidate), path.resolve(folder), { dottedNames: false });
}

// The marker

const MARKER_FILE = "cv-worktree.json";

export interface WorktreeOwnershipMarker {
  v: 1;
  workspace: string;
  branch: string;
  repo: string;
  ownerPid: number;
  ownerBootedAtMs: number;
  createdAt: string;
  createdAtMs: number;
}

/** The folder in which git keeps a worktree's own records; null when git gives no answer. */
async function worktreeAdminDir(worktree: string): Promise<string | null> {
  const answer = await tryGit(worktree, ["rev-parse", "--absolute-git-dir"]);
  return answer?.trim() || null;
}

/**
 * Marks a copy as made by this program. The marker lies among git's records: in the copy itself it
 * would count as a file of the agent. Without one the copy is merely never reclaimed.
 */
export async function markWorktreeOwned(
  worktree: string,
  branch: string,
  repository: string,
): Promise<boolean> {
  const folder = await worktreeAdminDir(worktree);
  if (folder === null) return false;
  const now = new Date();
  const marker: WorktreeOwnershipMarker = {
    v: 1,
    workspace: path.resolve(worktree),
    branch,
    repo: path.resolve(repository),
    ownerPid: process.pid,
    ownerBootedAtMs: ownBootedAtMs(),
    createdAt: now.toISOString(),
    createdAtMs: now.getTime(),
  };
  try {
    await writeFile(path.join(folder, MARKER_FILE), JSON.stringify(marker));
    return true;
  } catch {
    return false;
  }
}

export async function readOwnershipMarker(
  adminFolder: string,
): Promise<WorktreeOwnershipMarker | null> {
  try {
    const value = parseJson(await readRegularFile(path.join(adminFolder, MARKER_FILE), "utf8"));
    return isMarker(value) ? value : null;
  } catch {
    return null;
  }
}

function isMarker(value: unknown): value is WorktreeOwnershipMarker {
  return (
    isJsonObject(value) &&
    value.v === 1 &&
    isFilledText(value.workspace) &&
    isFilledText(value.branch) &&
    typeof value.repo === "string" &&
    Number.isInteger(value.ownerPid) &&
    Number(value.ownerPid) > 0 &&
    Number.isFinite(value.ownerBootedAtMs) &&
    Number.isFinite(value.createdAtMs) &&
    typeof value.createdAt === "string"
  );
}

function isFilledText(value: unknown): boolean {
  return typeof value === "string" && value !== "";
}

// Git's list

export interface WorktreeRegistration {
  path: string;
  head: string | null;
  branch: string | null;
  detached: boolean;
  bare: boolean;
  locked: boolean;
  lockedReason: string;
  /** Git can't find the worktree's folder any more. */
  prunable: boolean;
  prunableReason: string;
}

/** The worktrees that git knows of a repository; none when git fails. */
export async function listWorktrees(repository: string): Promise<WorktreeRegistration[]> {
  return parseWorktreePorcelain((await tryGit(repository, WORKTREE_LIST)) ?? "");
}

export const WORKTREE_LIST = ["worktree", "list", "--porcelain"] as const;

export function parseWorktreePorcelain(text: string): WorktreeRegistration[] {
  const entries: WorktreeRegistration[] = [];
  for (const line of text.split(/\r?\n/)) {
    const blank = line.indexOf(" ");
    const field = blank === -1 ? line : line.slice(0, blank);
    const value = blank === -1 ? "" : line.slice(blank + 1);
    if (field === "worktree") entries.push(newRegistration(path.resolve(value.trim())));
    const entry = entries.at(-1);
    if (!entry) continue;
    if (field === "HEAD") entry.head = value || null;
    else if (field === "branch") entry.branch = value.replace(/^refs\/heads\//, "");
    else if (field === "detached") entry.detached = true;
    else if (field === "bare") entry.bare = true;
    else if (field === "locked") Object.assign(entry, { locked: true, lockedReason: value });
    else if (field === "prunable") Object.assign(entry, { prunable: true, prunableReason: value });
  }
  return entries;
}

function newRegistration(folder: string): WorktreeRegistration {
  return {
    path: folder,
    head: null,
    branch: null,
    detached: false,
    bare: false,
    locked: false,
    lockedReason: "",
    prunable: false,
    prunableReason: "",
  };
}
