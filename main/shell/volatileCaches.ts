import { readdir, rm } from "node:fs/promises";
import { join } from "node:path";
import type { AppendRuntimeCrashLog } from "./crashLog.js";

const VOLATILE_CACHE = /^(Cache|Code Cache|GPUCache|Dawn.*)$/;

/**
 * Deletes caches that the browser can recreate, because a damaged one has prevented windows from
 * opening. The page's local storage in the same folder is kept.
 */
export async function clearVolatileChromiumCaches(
  folder: string,
  appendRuntimeCrashLog: AppendRuntimeCrashLog,
): Promise<void> {
  const names = await readdir(folder).catch(() => []);
  await Promise.all(
    names
      .filter((name) => VOLATILE_CACHE.test(name))
      .map((dir) =>
        rm(join(folder, dir), { recursive: true, force: true }).catch((error: Error) =>
          appendRuntimeCrashLog("cache.clear.failed", { dir, message: error.message }),
        ),
      ),
  );
}
