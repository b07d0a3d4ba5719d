import os from "node:os";
import { runProgram } from "../platform/processes.js";

/**
 * Memory that programs can get now. On macOS Node counts only the unused pages, which a healthy
 * machine keeps near zero, so hardly any run would ever be admitted.
 */
export async function freeMemoryBytes(
  platform = process.platform,
  readVmStat: () => Promise<string> = runVmStat,
): Promise<number> {
  if (platform !== "darwin") return os.freemem();
  return parseVmStat(await readVmStat()) ?? os.freemem();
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
