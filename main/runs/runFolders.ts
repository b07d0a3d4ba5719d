/*
 * Derives from a board's path where its run logs and stored runs lie, and the key by which boards
 * are compared; it creates no folder, so whoever writes there must do that first.
 */
import path from "node:path";
import { normalizedPath } from "../platform/paths.js";

/** The same key for every spelling of a board's path. */
export function boardUsageKey(boardFolderPath: string): string {
  return normalizedPath(boardFolderPath);
}

export function runLogFolder(boardFolderPath: string): string {
  return path.join(boardFolderPath, ".tavrin", "runs");
}

export function runHistoryFolder(boardFolderPath: string): string {
  return path.join(boardFolderPath, ".tavrin", "run-history");
}

export function runLogPath(boardFolderPath: string, runId: string): string {
  return path.join(runLogFolder(boardFolderPath), `${runId}.log`);
}
