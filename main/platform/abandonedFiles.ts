import path from "node:path";
import { type FileEffects, realFileEffects } from "./fileEffects.js";
import { isProcessAlive } from "./processFacts.js";

const MIN_AGE_MS = 10 * 60_000;

interface SweepEffects extends FileEffects {
  isProcessAlive(pid: number): boolean;
}

/**
 * Deletes files and folders that a writer left when it was killed, and returns how many. The first
 * group of the pattern must match the writer's process id.
 */
export async function sweepAbandonedFiles(
  folder: string,
  pattern: RegExp,
  effects: SweepEffects = { ...realFileEffects, isProcessAlive },
): Promise<number> {
  let deleted = 0;
  for (const name of await effects.files.readdir(folder).catch(() => [])) {
    const pid = pattern.exec(name)?.[1];
    if (pid === undefined || effects.isProcessAlive(Number(pid))) continue;
    const file = path.join(folder, name);
    try {
      const status = await effects.files.lstat(file);
      if (effects.now() - status.mtimeMs < MIN_AGE_MS) continue;
      if (status.isDirectory()) await effects.files.rm(file, { recursive: true });
      else await effects.files.unlink(file);
      deleted++;
    } catch {
      // Left for the next call.
    }
  }
  return deleted;
}
