import * as files from "node:fs/promises";
import { pause } from "./heldFiles.js";
import { readRegularFile } from "./regularFiles.js";

/**
 * The functions of the system that careful writing needs. Tests replace some of them, to simulate
 * errors of Windows or long waits.
 */
export interface FileEffects {
  /** The time of day. */
  now(): number;
  /** For limits and waits: milliseconds on a clock that can't be set. */
  elapsed(): number;
  /** With `ref: false`, the wait doesn't keep the process alive. */
  pause(ms: number, options?: { ref?: boolean }): Promise<void>;
  platform: NodeJS.Platform;
  files: FileOperations;
}

export type FileOperations = { readFile: typeof readRegularFile } & Pick<
  typeof files,
  "link" | "lstat" | "mkdir" | "open" | "readdir" | "rename" | "rm" | "stat" | "unlink" | "utimes"
>;

export const realFileEffects: FileEffects = {
  now: () => Date.now(),
  elapsed: () => performance.now(),
  pause,
  platform: process.platform,
  files: { ...files, readFile: readRegularFile },
};
