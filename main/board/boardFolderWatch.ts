import { type FSWatcher, watch } from "node:fs";
import { readdir, stat } from "node:fs/promises";
import path from "node:path";
import { isMissing } from "../platform/heldFiles.js";

type FileChange = "rename" | "change";

/**
 * The folders in which agents write returns. The record's folder isn't watched, because reading a
 * board writes to it.
 */
export const WATCHED_FOLDERS: readonly string[] = ["queue", "inbox", "handoffs"];

/**
 * Reports changes below a board by their relative names. Returns a function that ends the watch.
 * The watch doesn't keep the process alive.
 */
export async function watchBoardFolders(
  boardFolderPath: string,
  onChange: (name: string, change: FileChange) => void,
): Promise<() => void> {
  // Linux has no recursive watch. The one that Node.js emulates stops reporting a file that was
  // replaced by renaming.
  if (process.platform === "linux") return await watchEachFolder(boardFolderPath, onChange);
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

  /**
   * Starts a new watch when a folder appeared, vanished or was replaced, since the old watch sees
   * only the old folder.
   */
  async function follow(folder: string): Promise<void> {
    const target = path.join(boardFolderPath, folder);
    const isFolder = await stat(target).then(
      (status) => status.isDirectory(),
      () => false,
    );
    if (ended || !isFolder) return;
    try {
      start(folder);
      // Report the files that were written before the watch began.
      for (const entry of await readdir(target)) {
        const name = path.join(folder, entry);
        if (ended) return;
        if (isWatchedFolder(name)) await follow(name);
        else onChange(name, "rename");
      }
    } catch {
      // The folder is gone again. The page also polls, so nothing is lost.
    }
  }

  /** If the folder doesn't exist yet, the watch on its parent reports its creation. */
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

/** The three folders, and each agent's own folder in `inbox`. */
function isWatchedFolder(name: string): boolean {
  return WATCHED_FOLDERS.includes(name) || path.dirname(name) === "inbox";
}
