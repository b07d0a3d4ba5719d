import { mkdir, readdir, stat } from "node:fs/promises";
import path from "node:path";
import { errorCodeOf } from "../heldFiles.js";
import type { PickerEntry, PickerListing } from "./pickerPage.js";

/** The content of a folder: first folders, then files, with numbers in names sorted by value. */
export async function listFolder(folder: string, withFiles: boolean): Promise<PickerListing> {
  const parent = path.dirname(folder);
  const listing = { path: folder, parent: parent === folder ? null : parent };
  try {
    const found = await readdir(folder, { withFileTypes: true });
    const entries = await Promise.all(
      found
        .filter(({ name }) => !name.startsWith("."))
        .map(async (entry): Promise<PickerEntry> => {
          const entryPath = path.join(folder, entry.name);
          const isFolder = entry.isSymbolicLink()
            ? await isFolderPath(entryPath)
            : entry.isDirectory();
          return { name: entry.name, path: entryPath, isFolder };
        }),
    );
    const byName = new Intl.Collator(undefined, { numeric: true }).compare;
    return {
      ...listing,
      problem: "",
      entries: entries
        .filter((entry) => withFiles || entry.isFolder)
        .sort(
          (one, other) =>
            Number(other.isFolder) - Number(one.isFolder) || byName(one.name, other.name),
        ),
    };
  } catch (error) {
    return { ...listing, entries: [], problem: folderProblem(error) };
  }
}

/** Creates a folder. Returns its path, or a sentence that says why it couldn't be created. */
export async function makeFolder(
  parent: string,
  name: string,
): Promise<{ path: string } | { problem: string }> {
  const folder = path.join(parent, name);
  if (name.trim() === "" || path.dirname(folder) !== parent) {
    return { problem: "Enter a name without slashes." };
  }
  try {
    await mkdir(folder);
    return { path: folder };
  } catch (error) {
    if (errorCodeOf(error) === "EEXIST") return { problem: `There is already a “${name}” here.` };
    return { problem: `The folder couldn't be made here (${errorCodeOf(error)}).` };
  }
}

export async function isFolderPath(candidate: string): Promise<boolean> {
  return stat(candidate).then(
    (found) => found.isDirectory(),
    () => false,
  );
}

/**
 * The top folders of the file system: one, or one for each drive. Each comes as soon as its drive
 * has answered, which a missing network drive does after 20 seconds. The drives are asked one after
 * another, because four that don't answer would keep this process from all files.
 */
export async function* fileSystemRoots(
  platform: NodeJS.Platform = process.platform,
  isThere: (drive: string) => Promise<boolean> = isFolderPath,
): AsyncGenerator<string> {
  if (platform !== "win32") return yield "/";
  for (const letter of "ABCDEFGHIJKLMNOPQRSTUVWXYZ") {
    const drive = `${letter}:\\`;
    const answer = waiting.get(drive) ?? isThere(drive).finally(() => waiting.delete(drive));
    waiting.set(drive, answer);
    if (await answer) yield drive;
  }
}

/** The questions to drives that haven't answered yet, which a second dialog doesn't repeat. */
const waiting = new Map<string, Promise<boolean>>();

function folderProblem(error: unknown): string {
  const code = errorCodeOf(error);
  if (code === "EACCES" || code === "EPERM")
    return "You don't have permission to open this folder.";
  if (code === "ENOENT") return "There is no such folder.";
  if (code === "ENOTDIR") return "This is a file, not a folder.";
  return `This folder can't be read (${code}).`;
}
