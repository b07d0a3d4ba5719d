import os from "node:os";
import { runProgram } from "../../platform/processes.js";

/**
 * The memory that is available to programs. On macOS, Node.js counts only unused pages, which are
 * normally close to zero, so that hardly any run could start. The system itself knows the share.
 */
export async function freeMemoryBytes(): Promise<number> {
  if (process.platform !== "darwin") return os.freemem();
  const question = ["-n", "kern.memorystatus_level"];
  const { stdout } = await runProgram("/usr/sbin/sysctl", question, { timeLimitMs: 2000 });
  return availableMemory(stdout.text, os.totalmem()) ?? os.freemem();
}

/** `percent` is a line with a number. */
export function availableMemory(percent: string, total: number): number | undefined {
  return /^\d+\n$/.test(percent) ? Math.floor((total * Number(percent)) / 100) : undefined;
}
