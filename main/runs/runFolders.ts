import path from "node:path";

/** One key for every spelling of a board's path. */
export function boardUsageKey(boardFolderPath: string, platform = process.platform): string {
  const resolved = path.resolve(boardFolderPath);
  return platform === "win32" ? resolved.toLowerCase() : resolved;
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
