import { createHash } from "node:crypto";
import { realpath, stat } from "node:fs/promises";
import path from "node:path";
import { isJsonObject } from "../../common/lib/json.js";
import type { RepoIdentities } from "../../common/repository/repository.js";
import { byDeadline } from "../platform/deadlines.js";
import { isPathInside, isUsuallySamePath, pathSyntaxOf } from "../platform/paths.js";
import { readRegularFileUpTo } from "../platform/regularFiles.js";
import { worktreesRoot } from "./copyPlaces.js";
import { createLimiter } from "./lookupLimiter.js";

/**
 * Tells the page which folders belong to the same repository, using ids that reveal no path. The
 * page isn't trusted with the file system: only folders below the open board and the operator's
 * repositories are examined, after resolving links, and each lookup has a time limit.
 */

const MAX_WORKSPACES = 64;
const MAX_ROOTS = 16;
const MAX_PATH_LENGTH = 1024;
const MAX_WALK_UP = 40;
const MAX_GIT_FILE_BYTES = 4096;
const REPO_LOOKUP_DEADLINE_MS = 1500;
const REPO_LOOKUP_CONCURRENCY = 2;

type Platform = NodeJS.Platform;

interface RepoIdentityContext {
  /** The boards that the calling window has opened. */
  knownBoards: Iterable<string>;
  platform?: Platform;
}

const limiter = createLimiter(REPO_LOOKUP_CONCURRENCY, { maxQueue: MAX_WORKSPACES });

/** Never rejects. Folders for which nothing was found in time get null. */
export async function resolveRepoIdentities(
  input: unknown,
  { knownBoards, platform = process.platform }: RepoIdentityContext,
): Promise<RepoIdentities> {
  if (!isJsonObject(input)) return { ok: false, reason: "invalid input" };
  const board = input.boardFolderPath;
  if (!isLocalAbsolutePath(board, platform)) {
    return { ok: false, reason: "boardFolderPath must be a local absolute path" };
  }
  const isOpen = [...knownBoards].some(
    (known) => isLocalAbsolutePath(known, platform) && isUsuallySamePath(known, board, platform),
  );
  if (!isOpen) return { ok: false, reason: "not a board this window opened" };
  if (!Array.isArray(input.workspaces)) {
    return { ok: false, reason: "workspaces must be a list" };
  }
  const roots = Array.isArray(input.roots) ? input.roots : [];
  const area = createArea(board, roots, platform);
  const texts = input.workspaces.filter((text) => typeof text === "string");
  const workspaces = [...new Set(texts)].slice(0, MAX_WORKSPACES);
  const ids = await Promise.all(
    workspaces.map(async (text) => [text, await identify(text, board, area)] as const),
  );
  return { ok: true, ids: Object.fromEntries(ids) };
}

async function identify(text: string, board: string, area: Area): Promise<string | null> {
  const { platform } = area;
  const workspace = text.trim();
  if (workspace === "" || workspace.length > MAX_PATH_LENGTH) return null;
  // Such a path would be resolved against this process's own folder or drive.
  if (!isSafePointer(workspace, platform)) return null;
  const absolute = pathSyntaxOf(platform).resolve(board, workspace);
  if (!isLocalAbsolutePath(absolute, platform) || !area.mayLookAt(absolute)) return null;
  const deadline = performance.now() + REPO_LOOKUP_DEADLINE_MS;
  const lookUp = async () => {
    const real = await area.permitted(absolute);
    const stopAt = real === null ? undefined : await area.rootOf(real);
    if (real === null || stopAt === undefined) return null;
    const common = await gitCommonDir(real, stopAt, platform, area.permitted);
    return common === null ? null : repoIdFor(common, platform);
  };
  return await orNullBy(deadline, () => limiter.run(lookUp, deadline));
}

function orNullBy<T>(deadline: number, work: () => Promise<T>): Promise<T | null> {
  return byDeadline<T | null>(
    () => work().catch(() => null),
    deadline,
    () => null,
  );
}

function repoIdFor(commonDir: string, platform: Platform): string {
  const text = foldCase(pathSyntaxOf(platform).resolve(commonDir), platform);
  return `repo-${createHash("sha256").update(text).digest("hex").slice(0, 16)}`;
}

// Folders that may be examined

interface Area {
  platform: Platform;
  /** Judges the path alone, before any file access. */
  mayLookAt(target: string): boolean;
  /** The real path, if both the given path and the real one may be examined. */
  permitted(target: string): Promise<string | null>;
  /** The first allowed folder that contains a real path. */
  rootOf(realTarget: string): Promise<string | undefined>;
}

interface LexicalRoot {
  path: string;
  /** The folder of isolated copies beside a repository. */
  sibling: boolean;
}

function createArea(board: string, roots: readonly unknown[], platform: Platform): Area {
  const syntax = pathSyntaxOf(platform);
  const kept = roots.filter((root) => isLocalAbsolutePath(root, platform)).slice(0, MAX_ROOTS);
  const lexical: LexicalRoot[] = [{ path: syntax.resolve(board), sibling: false }];
  for (const root of kept.map((each) => syntax.resolve(each))) {
    lexical.push({ path: root, sibling: false }, { path: worktreesRoot(root), sibling: true });
  }
  const isUnder = (root: string, target: string) =>
    isPathInside(target, root, { platform, dottedNames: false });
  const mayLookAt = (target: string) => lexical.some((root) => isUnder(root.path, target));

  let realRoots: Promise<string[]> | undefined;
  const rootOf = async (realTarget: string) => {
    realRoots ??= findRealRoots(lexical, platform);
    return (await realRoots).find((root) => isUnder(root, realTarget));
  };
  const permitted = async (target: string) => {
    if (!mayLookAt(target)) return null;
    const real = await localRealPath(target, platform);
    return real !== null && (await rootOf(real)) !== undefined ? real : null;
  };
  return { platform, mayLookAt, permitted, rootOf };
}

async function findRealRoots(lexical: readonly LexicalRoot[], platform: Platform) {
  const find = async () => {
    const found: string[] = [];
    for (const root of lexical) {
      const real = await localRealPath(root.path, platform);
      if (real === null) continue;
      // If this folder is a link to somewhere else, it would give the page access to that place.
      if (root.sibling && !(await isWhereItsNameSays(root.path, real, platform))) continue;
      found.push(real);
    }
    return found;
  };
  return (await orNullBy(performance.now() + REPO_LOOKUP_DEADLINE_MS, find)) ?? [];
}

async function isWhereItsNameSays(folder: string, real: string, platform: Platform) {
  const { basename, dirname, join } = pathSyntaxOf(platform);
  const parent = await realpath(dirname(folder)).catch(() => null);
  return parent !== null && isUsuallySamePath(real, join(parent, basename(folder)), platform);
}

async function localRealPath(target: string, platform: Platform): Promise<string | null> {
  const real = await realpath(target).catch(() => null);
  // A mapped network drive resolves to a network path.
  return isLocalAbsolutePath(real, platform) ? real : null;
}

// Git's common folder

/**
 * Finds the git folder that all work trees of a repository share, starting inside one of them. The
 * search upwards ends at `stopAt`.
 */
export async function gitCommonDir(
  workspace: string,
  stopAt: string,
  platform: Platform = process.platform,
  permitted: (target: string) => Promise<string | null> = async (target) => target,
): Promise<string | null> {
  const { dirname, join, resolve } = pathSyntaxOf(platform);
  if (!isLocalAbsolutePath(workspace, platform) || !(await isFolder(workspace))) return null;
  let folder = await permitted(resolve(workspace));
  for (let looked = 0; folder !== null && looked < MAX_WALK_UP; looked += 1) {
    const entry = join(folder, ".git");
    const status = await stat(entry).catch(() => null);
    if (status?.isDirectory() && (await hasHead(entry))) return await commonDirAt(entry, permitted);
    if (status?.isFile()) return await commonDirFromGitFile(folder, platform, permitted);
    const parent = dirname(folder);
    if (isUsuallySamePath(folder, stopAt, platform) || parent === folder) return null;
    folder = parent;
  }
  return null;
}

/**
 * In a linked work tree, `.git` is a file that names the tree's own git folder, which in turn names
 * the common one.
 */
async function commonDirFromGitFile(
  folder: string,
  platform: Platform,
  permitted: (target: string) => Promise<string | null>,
): Promise<string | null> {
  const follow = (from: string, pointer: string | undefined) => {
    if (!pointer || !isSafePointer(pointer, platform)) return null;
    const target = pathSyntaxOf(platform).resolve(from, pointer);
    return isLocalAbsolutePath(target, platform) ? target : null;
  };
  const text = await readSmallFile(path.join(folder, ".git"));
  const pointer = /^gitdir:(.*)$/m.exec(text)?.[1]?.trim();
  const named = follow(folder, pointer);
  const gitFolder = named === null ? null : await permitted(named);
  if (gitFolder === null || !(await isFolder(gitFolder))) return null;
  const commonPointer = (await readSmallFile(path.join(gitFolder, "commondir"))).trim();
  if (commonPointer === "") return await commonDirAt(gitFolder, permitted);
  const common = follow(gitFolder, commonPointer);
  return common === null ? null : await commonDirAt(common, permitted);
}

async function commonDirAt(
  folder: string,
  permitted: (target: string) => Promise<string | null>,
): Promise<string | null> {
  const real = await permitted(folder);
  return real !== null && (await isGitCommonDir(real)) ? real : null;
}

async function isGitCommonDir(folder: string): Promise<boolean> {
  if (!(await hasHead(folder))) return false;
  return (await isFolder(path.join(folder, "objects"))) || isFolder(path.join(folder, "refs"));
}

/** Git passes over a `.git` folder without this file. */
async function hasHead(gitFolder: string): Promise<boolean> {
  const head = await stat(path.join(gitFolder, "HEAD")).catch(() => null);
  return head?.isFile() === true;
}

async function isFolder(target: string): Promise<boolean> {
  return await stat(target).then(
    (status) => status.isDirectory(),
    () => false,
  );
}

/** Empty when the file is missing, too large or not a regular file. */
function readSmallFile(file: string): Promise<string> {
  return readRegularFileUpTo(file, MAX_GIT_FILE_BYTES).then(String, () => "");
}

// Checks on paths alone

const WINDOWS_DEVICE_NAME = /^(?:con|prn|aux|nul|com\d|lpt\d)(?:\..*)?$/i;

/** Excludes network and device paths. On Windows, a drive letter is required. */
export function isLocalAbsolutePath(value: unknown, platform: Platform): value is string {
  if (typeof value !== "string" || value === "" || value.length > MAX_PATH_LENGTH) return false;
  if (value.includes("\0") || /^[\\/]{2}/.test(value)) return false;
  if (platform !== "win32") return value.startsWith("/");
  return (
    /^[a-z]:[\\/]/i.test(value) &&
    !value.split(/[\\/]/).some((segment) => WINDOWS_DEVICE_NAME.test(segment))
  );
}

/** Whether a path in one of git's files can be followed without leaving the drive. */
export function isSafePointer(target: string, platform: Platform): boolean {
  if (target === "" || target.includes("\0") || /^[\\/]{2}/.test(target)) return false;
  return platform !== "win32" || !/^(?:[\\/]|[a-z]:(?![\\/]))/i.test(target);
}

/** macOS ignores letter case as well. */
function foldCase(value: string, platform: Platform): string {
  const folded = value.replaceAll("\\", "/").replace(/\/+$/, "");
  return platform === "win32" || platform === "darwin" ? folded.toLowerCase() : folded;
}
