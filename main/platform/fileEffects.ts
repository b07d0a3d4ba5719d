import * as files from "node:fs/promises";
import { pause } from "./heldFiles.js";
import { readRegularFile } from "./regularFiles.js";

/**
 * What careful writing needs of the computer. Tests replace single members, so that Windows' refusals
 * or a wait of minutes can be shown anywhere in no time.
 */
export interface FileEffects {
  /** The time of day. */
  now(): number;
  /** For limits and waits: milliseconds on a clock that nobody sets. */
  elapsed(): number;
  /** With `ref` false the wait doesn't keep the process alive. */
  pause(ms: number, options?: { ref?: boolean }): Promise<void>;
  platform: NodeJS.Platform;
  files: FileOperations;
}

export type FileOperations = { readFile: typeof readRegularFile } & Pick<
  typeof files,
  "link" | "lstat" | "mkdir" | "open" | "readdir" | "rename" | "stat" | "unlink" | "utimes"
>;

export const realFileEffects: FileEffects = {
  now: () => Date.now(),
  elapsed: () => performance.now(),
  pause,
  platform: process.platform,
  files: { ...files, readFile: readRegularFile },
};
