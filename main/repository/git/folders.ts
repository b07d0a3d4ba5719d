import { existsSync, lstatSync, statSync } from "node:fs";
import { readdir, stat } from "node:fs/promises";
import path from "node:path";
import { selfAndAncestors } from "../../platform/folderOverlap.js";
import { isMissing } from "../../platform/heldFiles.js";
import {
  computerInPath,
  pathSyntaxOf,
  realOrResolved,
  sameFolder,
  statusAt,
} from "../../platform/paths.js";
import {
  readRegularFile,
  readRegularFileUpTo,
  readRegularTextSync,
} from "../../platform/regularFiles.js";

/**
 * Git's folders, found through its files. Git itself isn't asked, because that takes longer, and
 * because a setting can make it name other folders.
 */

/** The top folder of the work tree that contains a folder. Null if there is none. */
export function workTreeAround(folder: string): string | null {
  for (let top = folder; ; top = path.dirname(top)) {
    if (isWorkTree(top)) return top;
    if (top === path.dirname(top)) return null;
  }
}

/** Git passes over a `.git` folder without a `HEAD`. Some sandboxes leave an empty one. */
function isWorkTree(folder: string): boolean {
  const entry = path.join(folder, ".git");
  if (existsSync(path.join(entry, "HEAD"))) return true;
  return statSync(entry, { throwIfNoEntry: false })?.isFile() === true;
}

/** The git folder of one work tree, and the one that all work trees of the repository share. */
interface GitFolders {
  own: string;
  common: string;
}

/** Rejects when there are none. */
export async function gitFoldersOf(top: string): Promise<GitFolders> {
  const entry = path.join(top, ".git");
  if ((await stat(entry)).isDirectory()) return { own: entry, common: entry };
  const own = ownFolderIn(top, await readPointer(entry));
  if (own === null) throw new Error(`${entry} names no git folder`);
  const shared = await readPointer(path.join(own, "commondir")).catch(() => ".");
  return { own, common: placeNamedIn(own, shared) };
}

function ownFolderIn(top: string, pointer: string): string | null {
  const named = /^gitdir: (.*[^\n])\n*$/s.exec(pointer)?.[1];
  return named === undefined ? null : placeNamedIn(top, named);
}

/** Where the work tree around a folder looks for its git folder, also if there is none. */
export function ownFolderNamedAround(folder: string): string | null {
  try {
    const top = workTreeAround(folder);
    return top && ownFolderIn(top, readPointerSync(path.join(top, ".git")));
  } catch {
    return null;
  }
}

/**
 * The place that a file in a folder names. Whoever made the repository wrote it, and Windows signs the
 * operator in on every computer where somebody looks at a path. So it must lie on the same one.
 */
export function placeNamedIn(
  folder: string,
  written: string,
  platform: NodeJS.Platform = process.platform,
): string {
  const place = pathSyntaxOf(platform).resolve(folder, written.replace(/\n$/, ""));
  const computer = platform === "win32" ? computerInPath(place) : undefined;
  if (computer === undefined || computer === computerInPath(folder)) return place;
  throw new Error(`${folder} belongs to a repository on another computer: ${place}`);
}

const POINTER_MAX_BYTES = 64 * 1024;

async function readPointer(file: string): Promise<string> {
  return (await readRegularFileUpTo(file, POINTER_MAX_BYTES)).toString();
}

/** Ten times as fast, for the thousands of copies that a board can name. */
function readPointerSync(file: string): string {
  if (statSync(file).size > POINTER_MAX_BYTES) throw new Error(`${file} holds more than a path`);
  return readRegularTextSync(file);
}

/** What git would take for a repository in a folder or above it. */
interface FoundRepository {
  /** The folder in which it found it. */
  top: string;
  /**
   * The repository's own git folder. If a work tree names another one as its own, which anybody can
   * write, this is the entry that names it, unless that repository lists the work tree too.
   */
  storage: string;
}

/**
 * Null if git finds nothing, or only the name of a git folder that is gone. What git might take for a
 * repository counts as one. `folder` must be a real path.
 */
export function repositoryFrom(folder: string): FoundRepository | null {
  for (const top of selfAndAncestors(folder)) {
    const entry = path.join(top, ".git");
    const names = statusAt(entry)?.isFile() === true;
    if (names || isEntry(path.join(entry, "HEAD"))) {
      const storage = names ? storageNamedBy(entry) : entry;
      return storage === null ? null : { top, storage };
    }
    const has = (name: string) => isEntry(path.join(top, name));
    if (!has("HEAD") || !(has("objects") || has("commondir"))) continue;
    return { top, storage: has("objects") ? top : listHolderOf(top) };
  }
  return null;
}

function storageNamedBy(entry: string): string | null {
  const top = path.dirname(entry);
  try {
    // Git also leaves out other characters at the end.
    const named = /^gitdir: ([^\r\n\0]+)\n?$/.exec(readPointerSync(entry))?.[1];
    if (named === undefined) return entry;
    const own = placeNamedIn(top, named);
    if (!isEntry(own)) return null;
    const real = realOrResolved(own);
    const listed = placeNamedIn(real, readPointerSync(path.join(real, "gitdir")));
    const isListed = listHolderOf(real) !== real && sameFolder(path.dirname(listed), top);
    return isListed ? listHolderOf(real) : entry;
  } catch {
    return entry;
  }
}

/** The git folder that has a work tree's own one in its list of work trees, or else that one. */
function listHolderOf(own: string): string {
  const list = path.dirname(own);
  return path.basename(list) === "worktrees" ? path.dirname(list) : own;
}

/** Links to nothing count: git reads where they lead, and not what lies there. */
function isEntry(target: string): boolean {
  try {
    return lstatSync(target, { throwIfNoEntry: false }) !== undefined;
  } catch {
    return false;
  }
}

interface LinkedWorktree {
  path: string;
  /** Git's own folder for it. */
  own: string;
}

/**
 * The worktrees that a repository has beside its main one. The folder of a worktree may be gone
 * while git still lists it.
 */
export async function linkedWorktrees(repository: string): Promise<LinkedWorktree[]> {
  const records = path.join((await gitFoldersOf(repository)).common, "worktrees");
  const names = await readdir(records).catch((error) => {
    if (isMissing(error)) return [];
    throw error;
  });
  const found: LinkedWorktree[] = [];
  for (const name of names) {
    const own = path.join(records, name);
    const text = await readRegularFile(path.join(own, "gitdir"), "utf8").catch(() => "");
    const gitFile = text.replace(/\n$/, "");
    // Newer versions of git may write a path relative to this folder.
    if (gitFile) found.push({ path: path.dirname(path.resolve(own, gitFile)), own });
  }
  return found;
}
