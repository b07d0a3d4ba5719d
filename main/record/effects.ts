import os from "node:os";
import { type FileEffects, realFileEffects } from "../platform/fileEffects.js";
import { isProcessAlive } from "../platform/processFacts.js";

/**
 * What the record needs from the computer. Tests replace it, for example to simulate another host's
 * lock.
 */
export interface BoardEffects extends FileEffects {
  hostName(): string;
  /** When this computer started, in milliseconds. */
  bootTime(): number;
  /** Also true for processes of other users. */
  isProcessAlive(pid: number): boolean;
}

export const realEffects: BoardEffects = {
  ...realFileEffects,
  hostName: () => os.hostname(),
  bootTime: () => Date.now() - os.uptime() * 1000,
  isProcessAlive,
};
