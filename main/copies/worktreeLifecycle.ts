import path from "node:path";
import { isDeepStrictEqual } from "node:util";
import { isJsonObject, isNonEmptyText, parseJson } from "../../common/lib/json.js";
import { createKeyedQueue } from "../../common/lib/keyedQueue.js";
import { isPathInside } from "../platform/paths.js";
import { ownBootedAtMs } from "../platform/processFacts.js";
import { readRegularFile } from "../platform/regularFiles.js";
import { writeFileAtomic } from "../platform/wholeFiles.js";
import { gitFoldersOf } from "../repository/git/folders.js";
import { FULL_ID } from "../repository/git/headCommit.js";

/** How Ostrand marks the isolated copies that it made. */

/** Whether a path is a folder or lies inside it. Compares the paths only. */
export function isInsideDir(candidate: string, folder: string): boolean {
  return isPathInside(path.resolve(candidate), path.resolve(folder), { dottedNames: false });
}

// The marker

export const MARKER_FILE = "cv-worktree.json";

/** Boards share copies. One change must not undo another, nor be read while it is written. */
const markers = createKeyedQueue();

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
  /** When a task was last started in an existing copy. */
  startedAtMs?: number;
  /** The board to which the copy's task belongs. */
  board?: string;
}

/**
 * Marks a copy as made by this application. The marker is stored in the git folder, because a file
 * in the copy would count as the agent's. A copy without a marker works too but is never cleaned
 * up.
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

/** Records that a marked copy is in use again. Never rejects. */
export async function renewOwnership(worktree: string): Promise<void> {
  const owner = { ownerPid: process.pid, ownerBootedAtMs: ownBootedAtMs() };
  await changeMarker(worktree, { ...owner, startedAtMs: Date.now() });
}

export async function boardOfCopy(worktree: string): Promise<string | undefined> {
  return (await markers.run(worktree, () => markerOf(worktree)))?.board;
}

/** Records the board of a marked copy; other copies are left alone. Never rejects. */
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
  await markers.run(worktree, async () => {
    const marker = await markerOf(worktree);
    if (marker === null) return;
    const changed = { ...marker, ...changes };
    if (isDeepStrictEqual(changed, marker)) return;
    await writeMarker(worktree, changed).catch(() => {});
  });
}

async function writeMarker(worktree: string, marker: WorktreeOwnershipMarker): Promise<void> {
  const { own } = await gitFoldersOf(worktree);
  // The copy's agent may write in this folder, and could have put a link in the file's place.
  await writeFileAtomic(path.join(own, MARKER_FILE), JSON.stringify(marker));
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
    isNonEmptyText(value.workspace) &&
    isNonEmptyText(value.branch) &&
    typeof value.repo === "string" &&
    Number.isInteger(value.ownerPid) &&
    Number(value.ownerPid) > 0 &&
    Number.isFinite(value.ownerBootedAtMs) &&
    Number.isFinite(value.createdAtMs) &&
    (value.startCommit === undefined || FULL_ID.test(String(value.startCommit))) &&
    (value.startedAtMs === undefined || Number.isFinite(value.startedAtMs)) &&
    (value.board === undefined || typeof value.board === "string") &&
    typeof value.createdAt === "string"
  );
}
