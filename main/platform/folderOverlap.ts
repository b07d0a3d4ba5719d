import path from "node:path";
import type { BoardOverlap } from "../../common/repository/boardOverlap.js";
import { fileIdentity, isPathInside, realOrResolved, statusAt } from "./paths.js";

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

/** The path itself, or the nearest folder above it that exists. */
export function nearestExistingFolder(target: string): string {
  const folders = selfAndAncestors(path.resolve(target));
  return (
    folders.find((folder) => statusAt(folder)?.isDirectory()) ?? path.parse(folders[0] ?? "").root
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
