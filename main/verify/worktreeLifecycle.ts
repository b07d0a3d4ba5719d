import { stat, writeFile } from "node:fs/promises";
import path from "node:path";
import { isJsonObject, parseJson } from "../../common/lib/json.js";
import { isPathInside } from "../platform/paths.js";
import { ownBootedAtMs } from "../platform/processFacts.js";
import { readRegularFile, readRegularFileUpTo } from "../platform/regularFiles.js";

/** How isolated copies are marked as ours. */

/** Whether a path lies in a folder, or is it, by their texts alone. */
export function isInsideDir(candidate: string, folder: string): boolean {
  return isPathInside(path.resolve(candidate), path.resolve(folder), { dottedNames: false });
}

/** Where git keeps the records of a work tree alone, and those that all of a repository share. */
interface GitFolders {
  own: string;
  common: string;
}

/** Read from the files, since a setting can make git name others. Fails when there are none. */
export async function gitFoldersOf(top: string): Promise<GitFolders> {
  const entry = path.join(top, ".git");
  if ((await stat(entry)).isDirectory()) return { own: entry, common: entry };
  const named = /^gitdir: (.*[^\n])\n*$/s.exec(await readPointer(entry))?.[1];
  if (named === undefined) throw new Error(`${entry} names no git folder`);
  const own = path.resolve(top, named);
  const shared = await readPointer(path.join(own, "commondir")).catch(() => ".");
  return { own, common: path.resolve(own, shared.replace(/\n$/, "")) };
}

async function readPointer(file: string): Promise<string> {
  return (await readRegularFileUpTo(file, 64 * 1024)).toString();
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
  /** The commit at which the lane began. Absent in older markers. */
  startCommit?: string;
  /** When a task was last started in a copy that was there already. */
  startedAtMs?: number;
  /** The board whose task is worked on there. */
  board?: string;
}

/**
 * Marks a copy as made by this program. The marker lies among git's records: in the copy itself it
 * would count as a file of the agent. Without one the copy is merely never reclaimed.
 */
export async function markWorktreeOwned(
  worktree: string,
  branch: string,
  repository: string,
  startCommit: string | null,
): Promise<boolean> {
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
    ...(startCommit !== null && { startCommit }),
  };
  try {
    await writeMarker(worktree, marker);
    return true;
  } catch {
    return false;
  }
}

/** Notes a further start in a copy of ours, which is therefore in use again. Never fails. */
export async function renewOwnership(worktree: string): Promise<void> {
  const owner = { ownerPid: process.pid, ownerBootedAtMs: ownBootedAtMs() };
  await changeMarker(worktree, { ...owner, startedAtMs: Date.now() });
}

export async function boardOfCopy(worktree: string): Promise<string | undefined> {
  return (await markerOf(worktree))?.board;
}

/** Never fails: a copy without a marker of ours belongs to nobody. */
export async function noteBoardOfCopy(worktree: string, board: string): Promise<void> {
  await changeMarker(worktree, { board });
}

export async function markerOf(worktree: string): Promise<WorktreeOwnershipMarker | null> {
  const folders = await gitFoldersOf(worktree).catch(() => null);
  return folders && (await readOwnershipMarker(folders.own));
}

async function changeMarker(
  worktree: string,
  changes: Partial<WorktreeOwnershipMarker>,
): Promise<void> {
  const marker = await markerOf(worktree);
  if (marker) await writeMarker(worktree, { ...marker, ...changes }).catch(() => {});
}

async function writeMarker(worktree: string, marker: WorktreeOwnershipMarker): Promise<void> {
  const { own } = await gitFoldersOf(worktree);
  await writeFile(path.join(own, MARKER_FILE), JSON.stringify(marker));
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
    (value.startCommit === undefined || isFilledText(value.startCommit)) &&
    (value.startedAtMs === undefined || Number.isFinite(value.startedAtMs)) &&
    (value.board === undefined || typeof value.board === "string") &&
    typeof value.createdAt === "string"
  );
}

function isFilledText(value: unknown): boolean {
  return typeof value === "string" && value !== "";
}
