import { type AttachedFile, isTextAttachment } from "./attachedSource.js";
import { readBeginning } from "./readBeginning.js";
import {
  isSkippedFolder,
  sampleFileCharLimit,
  sampleKeepFiles,
  sampleMaxDepth,
  sampleMaxFiles,
} from "./sampleLimits.js";

/** The most informative text files of a folder that the operator chose in a browser. */
export interface FolderSample {
  /** The most informative first. */
  files: AttachedFile[];
  skipped: number;
  /** The folder has more files than were included. */
  isPartial: boolean;
}

/**
 * `attached` holds the names of files that are already attached. Reading stops when `isWanted`
 * returns false.
 */
export async function sampleFolder(
  folder: FileSystemDirectoryHandle,
  attached: readonly string[],
  isWanted = () => true,
): Promise<FolderSample> {
  const walk: Walk = { files: [], names: new Set(attached), skipped: 0, isFull: false, isWanted };
  await walkFolder(folder, folder.name, 0, walk);
  const best = walk.files
    .map((file) => ({ file, priority: samplePriority(file.name) }))
    .sort((a, b) => a.priority - b.priority || a.file.name.localeCompare(b.file.name))
    .map(({ file }) => file);
  return {
    files: best.slice(0, sampleKeepFiles),
    skipped: walk.skipped,
    isPartial: walk.isFull || best.length > sampleKeepFiles,
  };
}

interface Walk {
  files: AttachedFile[];
  names: Set<string>;
  skipped: number;
  isFull: boolean;
  isWanted: () => boolean;
}

async function walkFolder(
  folder: FileSystemDirectoryHandle,
  prefix: string,
  depth: number,
  walk: Walk,
): Promise<void> {
  if (depth > sampleMaxDepth) return;
  for await (const entry of folder.values()) {
    if (walk.files.length >= sampleMaxFiles) walk.isFull = true;
    if (walk.isFull || !walk.isWanted()) return;
    const name = `${prefix}/${entry.name}`;
    if (entry.kind === "directory") {
      const isRead =
        !isSkippedFolder(entry.name) &&
        (await walkFolder(entry as FileSystemDirectoryHandle, name, depth + 1, walk).then(
          () => true,
          () => false,
        ));
      if (!isRead) walk.skipped += 1;
    } else if (!walk.names.has(name)) {
      const file = await readSample(entry as FileSystemFileHandle, name);
      if (file) {
        walk.files.push(file);
        walk.names.add(name);
      } else walk.skipped += 1;
    }
  }
}

/** Null if the file isn't text or can't be read. */
async function readSample(entry: FileSystemFileHandle, name: string): Promise<AttachedFile | null> {
  try {
    const file = await entry.getFile();
    if (!isTextAttachment(file.name, file.type)) return null;
    return { name, ...(await readBeginning(file, sampleFileCharLimit)) };
  } catch {
    return null;
  }
}

const TELLING_FILES = new Set([
  "package.json",
  "pnpm-lock.yaml",
  "package-lock.json",
  "yarn.lock",
  "tsconfig.json",
  "vite.config.ts",
  "vite.config.js",
  "electron-builder.json",
  "readme.md",
]);

/** The first match is used. Lower numbers are more important. */
const PRIORITIES: readonly [pattern: RegExp, priority: number][] = [
  [/\/(?:src|electron)\//, 1],
  [/\/(?:components|pages)\//, 2],
  [/\/test|\/__tests__\/|\.(?:test|spec)\.ts$/, 3],
  [/\/docs\/audits\/|\/handoffs\/|\/missions\//, 8],
  [/\/docs\/|\.md$/, 5],
];

/** A lower number means that the file says more about the project. */
export function samplePriority(name: string): number {
  const path = name.replaceAll("\\", "/").toLowerCase();
  if (TELLING_FILES.has(path.slice(path.lastIndexOf("/") + 1))) return 0;
  return PRIORITIES.find(([pattern]) => pattern.test(path))?.[1] ?? 4;
}
