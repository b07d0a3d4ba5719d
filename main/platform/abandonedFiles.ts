import path from "node:path";
import { type FileEffects, realFileEffects } from "./fileEffects.js";
import { isProcessAlive } from "./processFacts.js";

const MIN_AGE_MS = 10 * 60_000;

interface SweepEffects extends FileEffects {
  isProcessAlive(pid: number): boolean;
}

const realSweepEffects: SweepEffects = { ...realFileEffects, isProcessAlive };

/**
 * Deletes files that a writer left when it was killed, and returns how many. The first group of the
 * pattern must match the writer's process id.
 */
export async function sweepAbandonedFiles(
  folder: string,
  pattern: RegExp,
  effects = realSweepEffects,
): Promise<number> {
  // Fails on a folder.
  return await sweep(folder, pattern, effects, (file) => effects.files.unlink(file));
}

/**
 * The same for folders. Only for a place where no agent and no other account can write: they could
 * put a link there while a folder is being emptied, and it would empty what the link leads to.
 */
export async function sweepAbandonedFolders(ownFolder: string, pattern: RegExp): Promise<number> {
  const { files } = realSweepEffects;
  const remove = (folder: string) => files.rm(folder, { recursive: true });
  return await sweep(ownFolder, pattern, realSweepEffects, remove);
}

async function sweep(
  folder: string,
  pattern: RegExp,
  { files, now, isProcessAlive: isAlive }: SweepEffects,
  remove: (place: string) => Promise<void>,
): Promise<number> {
  let deleted = 0;
  for (const name of await files.readdir(folder).catch(() => [])) {
    const pid = pattern.exec(name)?.[1];
    if (pid === undefined || isAlive(Number(pid))) continue;
    const place = path.join(folder, name);
    try {
      if (now() - (await files.lstat(place)).mtimeMs < MIN_AGE_MS) continue;
      await remove(place);
      deleted++;
    } catch {
      // Left for the next call.
    }
  }
  return deleted;
}
