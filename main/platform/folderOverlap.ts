import { type BigIntStats, statSync } from "node:fs";
import path from "node:path";
import { isPathInside, realOrResolved } from "./paths.js";

/** `inside`: the folder is the board or lies in it. `holds`: the folder contains the board. */
export type BoardOverlap = "inside" | "holds";

/** Compares real paths, and also file ids, because the same folder may be mounted twice. */
export function boardOverlap(folder: string, boardFolderPath: string): BoardOverlap | undefined {
  const real = realOrResolved(folder);
  const board = realOrResolved(boardFolderPath);
  if (isPathInside(real, board)) return "inside";
  if (isPathInside(board, real)) return "holds";
  if (selfOrAncestorIs(real, fileIdentity(board))) return "inside";
  if (selfOrAncestorIs(board, fileIdentity(real))) return "holds";
  return undefined;
}

export function sameFolder(one: string, other: string): boolean {
  const [a, b] = [realOrResolved(one), realOrResolved(other)];
  if (path.relative(a, b) === "") return true;
  const identity = fileIdentity(a);
  return identity !== undefined && identity === fileIdentity(b);
}

/** The path itself, or the nearest folder above it that exists. */
export function nearestExistingFolder(target: string): string {
  const folders = selfAndAncestors(path.resolve(target));
  return (
    folders.find((folder) => lookAt(folder)?.isDirectory()) ?? path.parse(folders[0] ?? "").root
  );
}

/** The path and every folder above it, up to the root. */
export function selfAndAncestors(absolute: string): string[] {
  const parent = path.dirname(absolute);
  return parent === absolute ? [absolute] : [absolute, ...selfAndAncestors(parent)];
}

function selfOrAncestorIs(target: string, identity: string | undefined): boolean {
  return (
    identity !== undefined &&
    selfAndAncestors(target).some((folder) => fileIdentity(folder) === identity)
  );
}

/** Undefined where the file system has no file ids. Then only the paths are compared. */
function fileIdentity(target: string): string | undefined {
  const entry = lookAt(target);
  return entry && entry.ino !== 0n ? `${entry.dev}:${entry.ino}` : undefined;
}

function lookAt(target: string): BigIntStats | undefined {
  try {
    return statSync(target, { bigint: true });
  } catch {
    return undefined;
  }
}
