import os from "node:os";
import { type FileEffects, realFileEffects } from "../platform/fileEffects.js";
import { isProcessAlive } from "../platform/processFacts.js";

/** What the record needs of the computer, for example to tell a lease of another host. */
export interface BoardEffects extends FileEffects {
  hostName(): string;
  /** When this computer started, in milliseconds. */
  bootTime(): number;
  /** A process that belongs to somebody else counts too. */
  isProcessAlive(pid: number): boolean;
}

export const realEffects: BoardEffects = {
  ...realFileEffects,
  hostName: () => os.hostname(),
  bootTime: () => Date.now() - os.uptime() * 1000,
  isProcessAlive,
};
