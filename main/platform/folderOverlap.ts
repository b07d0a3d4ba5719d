import { type BigIntStats, statSync } from "node:fs";
import path from "node:path";
import { isPathInside, realOrResolved } from "./paths.js";

/** The folder is the board or lies in it, or it holds the board. */
export type BoardOverlap = "inside" | "holds";

/** By real paths, and by file identity where a second mount hides that two folders are one. */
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

/** The path itself or the first folder above it that exists. */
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

/** None where the file system gives no identity; such a path is judged by its text alone. */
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
