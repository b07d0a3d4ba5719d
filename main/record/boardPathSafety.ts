import { lstatSync, realpathSync } from "node:fs";
import os from "node:os";
import path from "node:path";
import { TASK_FILE_RE } from "../../common/board/packet/packet.js";
import { errorCodeOf, isMissing } from "../platform/heldFiles.js";
import {
  isPathInside,
  pathSyntaxOf,
  realOrResolved,
  realPathOfExistingPart,
} from "../platform/paths.js";
import { type BoardEffects, realEffects } from "./effects.js";
import {
  BoardFolderMissingError,
  BoardFolderNotABoardError,
  BoardLinkError,
  SyncRootedBoardError,
  type SyncRootMatch,
} from "./errors.js";
import { allowNewRecord } from "./recordAway.js";
import { homeAnchoredBoxRoot, namedSyncRoot, SYNC_ROOT_VARIABLES } from "./syncFolders.js";

/** The folders that opening a board creates. */
const BOARD_START_FOLDERS = [".tavrin", "queue", "handoffs", "inbox", "docs"] as const;

interface BoardMarker {
  path: string;
  kind: "dir" | "file";
  /** Whether it really belongs to a board. */
  isOfBoard?: (boardFolderPath: string, effects: BoardEffects) => Promise<boolean>;
}

/** Any one of these makes a folder a started board. */
const BOARD_MARKERS: readonly BoardMarker[] = [
  { path: ".tavrin", kind: "dir" },
  { path: "queue", kind: "dir", isOfBoard: isTaskQueue },
  { path: "canon/OPERATOR-RULES.md", kind: "file" },
  { path: ".corvane-events.head.json", kind: "file" },
  { path: ".corvane-events.era.json", kind: "file" },
];

interface SyncRootOptions {
  platform?: NodeJS.Platform;
  env?: NodeJS.ProcessEnv;
  /**
   * Resolves the links in a path. By default the system does, unless the paths are those of another
   * system.
   */
  realpath?: (path: string) => string;
  homeDir?: string;
}

/**
 * Refuses a board that a desktop sync client replicates. The append lock works on one file system
 * only, so a second computer could write a different record unnoticed. Every operation on a board
 * calls this first.
 */
export function assertBoardPathSafe(boardPath: string, options: SyncRootOptions = {}): void {
  const match = detectSyncRootedBoard(boardPath, options);
  if (match) throw new SyncRootedBoardError(match);
}

/** Validates and trims the path of a board. */
export function requireBoardPath(boardFolderPath: unknown, operation: string): string {
  const board = typeof boardFolderPath === "string" ? boardFolderPath.trim() : "";
  if (board === "") throw new Error("boardFolderPath must be a non-empty string");
  if (!path.isAbsolute(board)) throw new Error(`${operation}: boardFolderPath must be absolute`);
  assertBoardPathSafe(board);
  return board;
}

/** The synced folder that contains the board, if any. A blank or relative path gives none. */
export function detectSyncRootedBoard(
  boardPath: string,
  {
    platform = process.platform,
    env = process.env,
    realpath = platform === process.platform ? realpathSync.native : undefined,
    homeDir = os.homedir(),
  }: SyncRootOptions = {},
): SyncRootMatch | undefined {
  const written = normalizeAbsolute(boardPath, platform);
  if (written === undefined) return undefined;
  const resolve = (value: string) => {
    if (!realpath) return value;
    return (
      normalizeAbsolute(
        realPathOfExistingPart(value, realpath, pathSyntaxOf(platform)),
        platform,
      ) ?? value
    );
  };
  const resolved = resolve(written);

  for (const { provider, variables } of SYNC_ROOT_VARIABLES) {
    for (const value of environmentValues(env, variables)) {
      const root = normalizeAbsolute(value, platform);
      if (root === undefined) continue;
      const rootPath = resolve(root);
      if (isPathInside(resolved, rootPath, { platform })) {
        return { provider, rootPath, boardPath: resolved, source: "environment" };
      }
    }
  }

  const home = normalizeAbsolute(homeDir, platform);
  const byName = (board: string, homeFolder: string | undefined) =>
    homeAnchoredBoxRoot(board, homeFolder, platform) ?? namedSyncRoot(board, platform);
  const writtenRoot = byName(written, home);
  if (writtenRoot) return { ...writtenRoot, boardPath: written, source: "path-pattern" };
  if (resolved === written) return undefined;
  const resolvedRoot = byName(resolved, home && resolve(home));
  return resolvedRoot && { ...resolvedRoot, boardPath: resolved, source: "resolved-path-pattern" };
}

function normalizeAbsolute(value: string, platform: NodeJS.Platform): string | undefined {
  const syntax = pathSyntaxOf(platform);
  const trimmed = typeof value === "string" ? value.trim() : "";
  return syntax.isAbsolute(trimmed) ? syntax.normalize(trimmed) : undefined;
}

/** Variable names are matched in any letter case, on every platform. */
function environmentValues(env: NodeJS.ProcessEnv, variables: readonly string[]): Set<string> {
  return new Set(
    Object.entries(env).flatMap(([name, value]) =>
      variables.includes(name.toUpperCase()) && value?.trim() ? [value.trim()] : [],
    ),
  );
}

/** Sufficient before reading. Before writing, use `requireStartedBoard`. */
export async function requireBoardRoot(
  boardFolderPath: string,
  effects = realEffects,
): Promise<void> {
  let isFolder: boolean;
  try {
    isFolder = (await effects.files.stat(boardFolderPath)).isDirectory();
  } catch (error) {
    if (isMissing(error)) throw new BoardFolderMissingError(boardFolderPath);
    throw error;
  }
  if (!isFolder) throw new BoardFolderMissingError(boardFolderPath, "no-folder");
}

/**
 * A marker that exists but can't be examined counts too, so that the board reports an error and
 * doesn't look empty.
 */
export async function isStartedBoard(
  boardFolderPath: string,
  effects = realEffects,
): Promise<boolean> {
  for (const marker of BOARD_MARKERS) {
    try {
      const entry = await effects.files.stat(path.join(boardFolderPath, marker.path));
      const isThere = marker.kind === "dir" ? entry.isDirectory() : entry.isFile();
      if (isThere && (await (marker.isOfBoard?.(boardFolderPath, effects) ?? true))) return true;
    } catch (error) {
      if (!isMissing(error)) return true;
    }
  }
  return false;
}

/**
 * Repositories have folders called `queue` too. That of a board holds tasks, or lies beside the
 * folder for hand-offs. An empty one that lies alone was made by hand for a board.
 */
async function isTaskQueue(boardFolderPath: string, { files }: BoardEffects): Promise<boolean> {
  const names = await files.readdir(path.join(boardFolderPath, "queue"));
  if (names.some((name) => TASK_FILE_RE.test(name))) return true;
  const beside = await files.readdir(boardFolderPath);
  if (beside.includes("handoffs")) return true;
  // Another reader may just have begun the record.
  return names.length === 0 && beside.every((name) => name === "queue" || name === ".tavrin");
}

/** Call this before creating any file or folder in a board. */
export async function requireStartedBoard(
  boardFolderPath: string,
  effects = realEffects,
): Promise<void> {
  await requireBoardRoot(boardFolderPath, effects);
  if (!(await isStartedBoard(boardFolderPath, effects))) {
    throw new BoardFolderNotABoardError(boardFolderPath);
  }
}

/**
 * The real place of a file or folder on the board, or a refusal if a link leads out of the board.
 * Archives and clones keep links, so whoever sent a board could otherwise have any file changed.
 * Ask here before writing to a file of the board or deleting one:
 *
 *     await appendFile(placeOnBoard(board, path.join(board, "missions", name)), line);
 *
 * `makeBoardFolder` asks for its folder, which is enough for files that are replaced as a whole.
 */
export function placeOnBoard(boardFolderPath: string, target: string): string {
  const board = realOrResolved(boardFolderPath);
  const place = realPlaceOf(path.resolve(target));
  if (place !== undefined && isPathInside(place, board)) return place;
  const link = linkOutOf(board, path.resolve(target));
  if (link !== undefined) throw new BoardLinkError(link, realPlaceOf(link));
  throw new Error(`${target} isn't on the board ${boardFolderPath}. Nothing was changed.`);
}

/** Undefined behind a link to nothing. Writing there would create what the link names. */
function realPlaceOf(target: string): string | undefined {
  try {
    return realpathSync.native(target);
  } catch {
    const folder = path.dirname(target);
    if (folder === target) return target;
    const place = isLink(target) ? undefined : realPlaceOf(folder);
    return place && path.join(place, path.basename(target));
  }
}

function isLink(target: string): boolean {
  try {
    return lstatSync(target).isSymbolicLink();
  } catch {
    return false;
  }
}

/** Undefined if the path doesn't begin on the board at all. */
function linkOutOf(board: string, target: string): string | undefined {
  const folder = path.dirname(target);
  if (folder === target) return undefined;
  const place = realPlaceOf(folder);
  return place !== undefined && isPathInside(place, board) ? target : linkOutOf(board, folder);
}

/**
 * Creates a folder of a started board, unless it is there. Never creates the board's own folder, nor
 * anything in its place when its disk has gone.
 */
export async function makeBoardFolder(
  boardFolderPath: string,
  folder: string,
  effects = realEffects,
): Promise<void> {
  placeOnBoard(boardFolderPath, folder);
  if (await isFolder(folder, effects)) return;
  const [top = "", ...below] = path.relative(boardFolderPath, folder).split(path.sep);
  let made = path.join(boardFolderPath, top);
  await makeOneFolder(await whileBoardIsThere(made, effects), effects);
  for (const name of below) {
    made = path.join(made, name);
    await makeOneFolder(made, effects);
  }
}

/**
 * The path to use for creating something directly in a board's folder. Where a disk was, an empty
 * folder may be left, and with anything in it that looks like a board, others would begin a new
 * record there. This path leads through another folder of the board, so the system itself refuses it
 * when the board has gone. Windows shortens such paths, but seldom has disks in folders.
 */
export async function whileBoardIsThere(target: string, effects = realEffects): Promise<string> {
  const { dir: board, base } = path.parse(target);
  for (const name of [...BOARD_START_FOLDERS, "canon"]) {
    if (name === base) continue;
    const folder = path.join(board, name);
    // A link would lead to some other place.
    const entry = await effects.files.lstat(folder).catch(() => undefined);
    if (entry?.isDirectory()) return [folder, "..", base].join(path.sep);
  }
  await requireStartedBoard(board, effects);
  return target;
}

async function makeOneFolder(folder: string, effects: BoardEffects): Promise<void> {
  try {
    await effects.files.mkdir(folder);
  } catch (error) {
    if (errorCodeOf(error) !== "EEXIST" || !(await isFolder(folder, effects))) throw error;
  }
}

export async function isFolder(target: string, effects: BoardEffects): Promise<boolean> {
  return effects.files.stat(target).then(
    (entry) => entry.isDirectory(),
    () => false,
  );
}

/**
 * Prepares a board for reading or watching, and creates missing folders. A folder that isn't a
 * board yet becomes one only with `connect`, that is, when the operator chose it.
 */
export async function openBoardFolder(
  folderPath: string,
  options: { connect?: boolean; effects?: BoardEffects } = {},
): Promise<void> {
  const { connect = false, effects = realEffects } = options;
  assertBoardPathSafe(folderPath);
  await requireBoardRoot(folderPath, effects);
  // Most requests trim the path of their board, and would look for another folder.
  if (folderPath !== folderPath.trimEnd()) {
    throw new Error(
      `The folder "${folderPath}" can't hold a board, because its name ends with a space. Rename it, then choose it again. Nothing was created.`,
    );
  }
  const started = await isStartedBoard(folderPath, effects);
  if (!connect && !started) throw new BoardFolderNotABoardError(folderPath);
  if (connect) allowNewRecord(folderPath);
  const make = started
    ? (folder: string) => makeBoardFolder(folderPath, folder, effects)
    : (folder: string) => makeOneFolder(folder, effects);
  const completed = Promise.all(
    BOARD_START_FOLDERS.map((name) => make(path.join(folderPath, name))),
  );
  // On an existing board this may fail, for example when an agent left a file in place of a folder.
  // The board must still open.
  await (started ? completed.catch(() => {}) : completed);
}
