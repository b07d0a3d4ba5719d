/** Rules for which files of a folder chosen in a browser are read as a sample. */

/** The chosen folder itself has depth 0. */
export const sampleMaxDepth = 4;
/** The search stops after this many files. */
export const sampleMaxFiles = 48;
/** How many of the best files are used. */
export const sampleKeepFiles = 12;
export const sampleFileCharLimit = 24 * 1024;

const SKIPPED_FOLDERS = new Set([
  "__pycache__",
  "artifacts",
  "build",
  "cache",
  "coverage",
  "dist",
  "htmlcov",
  "installer",
  "installers",
  "logs",
  "node_modules",
  "out",
  "release",
  "releases",
  "site-packages",
  "target",
  "tmp",
  "vendor",
]);

/** Skips hidden folders, and those created by a build or a package manager. */
export function isSkippedFolder(folderName: string): boolean {
  const name = folderName.toLowerCase();
  return /^(?:\.|dist-|build-)/.test(name) || SKIPPED_FOLDERS.has(name);
}

export function isFileUnder(file: string, folder: string): boolean {
  const prefix = folderPrefixOf(folder);
  return prefix !== undefined && withSlashes(file).startsWith(prefix);
}

export function withoutFilesUnder<File extends { name: string }>(
  files: readonly File[],
  folder: string | undefined,
): readonly File[] {
  return folder ? files.filter(({ name }) => !isFileUnder(name, folder)) : files;
}

function folderPrefixOf(folder: string): string | undefined {
  if (folder.trim() === "") return undefined;
  const path = withSlashes(folder);
  return path.endsWith("/") ? path : `${path}/`;
}

function withSlashes(path: string): string {
  return path.replaceAll("\\", "/");
}
