/*
 * Asks git for its worktree list, first in the form that ends lines with NUL and then, if that
 * fails, in the plain form, and turns either text into records. The parser builds each record in
 * place: a `worktree` line starts one, and the lines after it fill in the last one.
 */
import path from "node:path";
import { type GitAnswer, required } from "./answers.js";
import { askGit, type GitOptions } from "./runner.js";

export interface WorktreeRegistration {
  path: string;
  head: string | null;
  branch: string | null;
  detached: boolean;
  bare: boolean;
  locked: boolean;
  lockedReason: string;
  /** The worktree's folder is missing. */
  prunable: boolean;
  prunableReason: string;
}

const LIST_MAX_BYTES = 8 * 1024 * 1024;

/** The worktrees that git lists for a repository. Throws git's error message. */
export async function readWorktrees(
  repository: string,
  options?: GitOptions,
): Promise<WorktreeRegistration[]> {
  const whole = await listWorktrees(repository, { atMost: LIST_MAX_BYTES, ...options });
  // Any failure leads to the second question, and it is that answer's error that is thrown.
  const list = whole.ok ? whole : await askGit(repository, WORKTREE_LIST, options);
  return parseWorktreePorcelain(required(list));
}

const WORKTREE_LIST = ["worktree", "list", "--porcelain"];

/** Git's list in the `-z` format, which only newer versions support. */
export function listWorktrees(repository: string, options?: GitOptions): Promise<GitAnswer> {
  return askGit(repository, [...WORKTREE_LIST, "-z"], options);
}

/** Parses the list in either format. */
export function parseWorktreePorcelain(text: string): WorktreeRegistration[] {
  const entries: WorktreeRegistration[] = [];
  // With NUL as the separator, a line break inside a path stays in the path.
  for (const line of text.split(text.includes("\0") ? "\0" : /\r?\n/)) {
    const blank = line.indexOf(" ");
    const field = blank === -1 ? line : line.slice(0, blank);
    // Only the first blank divides: `worktree /a b` gives the value `/a b`, and `detached` gives
    // an empty one.
    const value = blank === -1 ? "" : line.slice(blank + 1);
    if (field === "worktree") entries.push(newRegistration(path.resolve(value)));
    const entry = entries.at(-1);
    // Lines before the first `worktree` line belong to no entry.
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
