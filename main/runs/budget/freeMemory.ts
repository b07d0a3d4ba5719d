import os from "node:os";
import { runProgram } from "../../platform/processes.js";

/**
 * The memory that is available to programs. On macOS, Node.js counts only unused pages, which are
 * normally close to zero, so that hardly any run could start.
 */
export async function freeMemoryBytes(): Promise<number> {
  if (process.platform !== "darwin") return os.freemem();
  return parseVmStat(await runVmStat()) ?? os.freemem();
}

export function parseVmStat(text: string): number | undefined {
  const pageSize = /page size of (\d+) bytes/.exec(text)?.[1];
  const free = /^Pages free:\s+(\d+)/m.exec(text)?.[1];
  const inactive = /^Pages inactive:\s+(\d+)/m.exec(text)?.[1];
  if (pageSize === undefined || free === undefined || inactive === undefined) return undefined;
  return (Number(free) + Number(inactive)) * Number(pageSize);
}

async function runVmStat(): Promise<string> {
  const { stdout } = await runProgram("/usr/bin/vm_stat", [], { timeLimitMs: 2000 });
  return stdout.text;
}
