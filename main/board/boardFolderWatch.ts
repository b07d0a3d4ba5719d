import { type FSWatcher, watch } from "node:fs";
import { readdir, stat } from "node:fs/promises";
import path from "node:path";
import { isMissing } from "../platform/heldFiles.js";

type FileChange = "rename" | "change";

/** The folders in which agents write returns. The record folder isn't one: reading a board writes there. */
export const WATCHED_FOLDERS: readonly string[] = ["queue", "inbox", "handoffs"];

/**
 * Reports changes below a board by name, relative to it. It doesn't keep the process alive. The
 * function that it returns ends it.
 */
export async function watchBoardFolders(
  boardFolderPath: string,
  onChange: (name: string, change: FileChange) => void,
  platform: NodeJS.Platform = process.platform,
): Promise<() => void> {
  // Linux has no recursive watch of its own, and Node's goes blind to a file replaced by rename.
  if (platform === "linux") return await watchEachFolder(boardFolderPath, onChange);
  const options = { recursive: true, persistent: false } as const;
  const watcher = watch(boardFolderPath, options, (change, name) => {
    if (name !== null) onChange(name, change);
  });
  watcher.on("error", () => watcher.close());
  return () => watcher.close();
}

async function watchEachFolder(
  boardFolderPath: string,
  onChange: (name: string, change: FileChange) => void,
): Promise<() => void> {
  const watchers = new Map<string, FSWatcher>();
  let ended = false;

  function start(folder: string): void {
    watchers.get(folder)?.close();
    const options = { persistent: false };
    const watcher = watch(path.join(boardFolderPath, folder), options, (change, name) => {
      if (name === null) return;
      const changed = path.join(folder, name);
      onChange(changed, change);
      if (change === "rename" && isWatchedFolder(changed)) void follow(changed);
    });
    watcher.on("error", () => watcher.close());
    watchers.set(folder, watcher);
  }

  /** A folder that came, went or was replaced: the old watch saw only the old one. */
  async function follow(folder: string): Promise<void> {
    const target = path.join(boardFolderPath, folder);
    const isFolder = await stat(target).then(
      (status) => status.isDirectory(),
      () => false,
    );
    if (ended || !isFolder) return;
    try {
      start(folder);
      // What was written before the watch began.
      for (const entry of await readdir(target)) {
        const name = path.join(folder, entry);
        if (ended) return;
        if (isWatchedFolder(name)) await follow(name);
        else onChange(name, "rename");
      }
    } catch {
      // Gone again. The page's own polling covers what no watch sees.
    }
  }

  /** A folder that isn't there yet is seen to come by the watch above it. */
  function startIfThere(folder: string): void {
    try {
      start(folder);
    } catch (error) {
      if (!isMissing(error)) throw error;
    }
  }

  function end(): void {
    ended = true;
    for (const watcher of watchers.values()) watcher.close();
  }

  try {
    start("");
    WATCHED_FOLDERS.forEach(startIfThere);
    const inbox = path.join(boardFolderPath, "inbox");
    const entries = await readdir(inbox, { withFileTypes: true }).catch(() => []);
    for (const entry of entries) {
      if (entry.isDirectory()) startIfThere(path.join("inbox", entry.name));
    }
  } catch (error) {
    end();
    throw error;
  }
  return end;
}

/** The three folders, and each agent's own in `inbox`. */
function isWatchedFolder(name: string): boolean {
  return WATCHED_FOLDERS.includes(name) || path.dirname(name) === "inbox";
}
