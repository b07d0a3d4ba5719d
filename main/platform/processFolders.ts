import { readdir, readlink } from "node:fs/promises";
import { isPathInside } from "./paths.js";
import { runProgram } from "./processes.js";

/**
 * Whether any process on this computer has its current folder in the given one. Always false on
 * Windows, where this can't be found out.
 */
export async function isWorkedIn(folder: string): Promise<boolean> {
  const isLinux = process.platform === "linux";
  const folders = isLinux ? (await linuxFolders()).values() : await listedFolders();
  return [...folders].some((other) => isPathInside(other, folder));
}

/** The current folder of each process, by its id. Only Linux has them in files. */
export async function linuxFolders(): Promise<Map<string, string>> {
  const pids = (await readdir("/proc")).filter((name) => /^\d+$/.test(name));
  // Processes of other users can't be read, and some end meanwhile.
  const folderOf = (pid: string) => readlink(`/proc/${pid}/cwd`).catch(() => "");
  return new Map(await Promise.all(pids.map(async (pid) => [pid, await folderOf(pid)] as const)));
}

async function listedFolders(): Promise<string[]> {
  if (process.platform !== "darwin") return [];
  const list = ["-a", "-d", "cwd", "-F", "n"];
  const { stdout } = await runProgram("/usr/sbin/lsof", list, { timeLimitMs: 10_000 });
  return stdout.text.split("\n").flatMap((line) => (line.startsWith("n") ? [line.slice(1)] : []));
}
