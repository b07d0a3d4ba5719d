import { mkdir } from "node:fs/promises";
import path from "node:path";
import { bounded, TIMED_OUT } from "../platform/deadlines.js";
import { appendToRegularFile, readRegularFile } from "../platform/regularFiles.js";
import { STAT_TIMEOUT_MS } from "./repositoryInspect.js";

/** Reads and extends the ignore list in the repository's `.git` folder. */

const FS_WRITE_TIMEOUT_MS = 15_000;

/** Writes that exceeded their time limit but may still be running. */
const lingeringWrites = new Set<Promise<unknown>>();

/** False while an earlier write is still running, which a new one could conflict with. */
export async function earlierWritesAreDone(): Promise<boolean> {
  const settled = () => Promise.allSettled([...lingeringWrites]);
  return (await bounded(settled, STAT_TIMEOUT_MS)) !== TIMED_OUT;
}

/** The file's text; empty when it doesn't exist. */
export function readExclude(file: string): Promise<string | typeof TIMED_OUT> {
  return bounded(() => readRegularFile(file, "utf8").catch(() => ""), STAT_TIMEOUT_MS);
}

/** Adds the names that a first commit leaves out. Rejects when the file can't be written. */
export async function appendToExclude(
  file: string,
  block: string,
): Promise<"done" | typeof TIMED_OUT> {
  const write = mkdir(path.dirname(file), { recursive: true }).then(() =>
    appendToRegularFile(file, block),
  );
  const done = await bounded(() => write, FS_WRITE_TIMEOUT_MS);
  if (done !== TIMED_OUT) return "done";
  const lingering = write
    .catch(() => {})
    .finally(() => {
      lingeringWrites.delete(lingering);
    });
  lingeringWrites.add(lingering);
  return TIMED_OUT;
}
