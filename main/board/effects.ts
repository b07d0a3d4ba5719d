import * as files from "node:fs/promises";
import os from "node:os";
import { pause } from "../platform/heldFiles.js";
import { isProcessAlive } from "../platform/processFacts.js";
import { readRegularFile } from "../platform/regularFiles.js";

/**
 * What the record needs of the computer. Tests replace single members, so that Windows' refusals,
 * a lease of another host or a wait of ten minutes can be shown anywhere in no time.
 */
export interface BoardEffects {
  now(): number;
  /** With `ref` false the wait doesn't keep the process alive. */
  pause(ms: number, options?: { ref?: boolean }): Promise<void>;
  platform: NodeJS.Platform;
  hostName(): string;
  /** When this computer started, in milliseconds. */
  bootTime(): number;
  /** A process that belongs to somebody else counts too. */
  isProcessAlive(pid: number): boolean;
  files: BoardFiles;
}

export type BoardFiles = { readFile: typeof readRegularFile } & Pick<
  typeof files,
  "link" | "lstat" | "mkdir" | "open" | "readdir" | "rename" | "stat" | "unlink" | "utimes"
>;

export const realEffects: BoardEffects = {
  now: () => Date.now(),
  pause,
  platform: process.platform,
  hostName: () => os.hostname(),
  bootTime: () => Date.now() - os.uptime() * 1000,
  isProcessAlive,
  files: { ...files, readFile: readRegularFile },
};
