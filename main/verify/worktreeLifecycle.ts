import { stat, writeFile } from "node:fs/promises";
import path from "node:path";
import { isJsonObject, parseJson } from "../../common/json.js";
import { comparableName, isPathInside, pathSyntaxOf } from "../platform/paths.js";
import { ownBootedAtMs } from "../platform/processFacts.js";
import { readRegularFile } from "../platform/regularFiles.js";
import { tryGit } from "./bridgeGit.js";

/** Where isolated copies lie, how they are marked as ours, and which ones git knows. */

const COPIES_SUFFIX = "-worktrees";

/** The folder that holds the isolated copies of a repository, beside it. */
export function worktreesRoot(repository: string): string {
  return path.join(path.dirname(repository), path.basename(repository) + COPIES_SUFFIX);
}

/** The isolated copy of one agent and task. */
export function copyFolder(repository: string, agentId: string, taskId: string): string {
  return path.join(worktreesRoot(repository), copyName(agentId, taskId));
}

/** The repository whose copy a folder is by its place; else the folder itself. */
export async function repositoryOfCopy(folder: string): Promise<string> {
  const root = path.dirname(folder);
  if (!root.endsWith(COPIES_SUFFIX)) return folder;
  const repository = root.slice(0, -COPIES_SUFFIX.length);
  return await stat(path.join(repository, ".git")).then(
    () => repository,
    () => folder,
  );
}

function copyName(agentId: string, taskId: string): string {
  return `${agentId.toLowerCase()}-${taskId.toUpperCase()}`;
}

/** Whether a copy of this agent and task, of any repository, could lie at a path. */
export function isCopyPlace(
  folder: string,
  agentId: string,
  taskId: string,
  platform: NodeJS.Platform = process.platform,
): boolean {
  const { basename, dirname } = pathSyntaxOf(platform);
  const comparable = (name: string) => comparableName(name, platform);
  return (
    comparable(basename(folder)) === comparable(copyName(agentId, taskId)) &&
    comparable(basename(dirname(folder))).endsWith(COPIES_SUFFIX)
  );
}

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
