import { readdir, readlink } from "node:fs/promises";
import { isPathInside } from "./paths.js";
import { runProgram } from "./processes.js";

/**
 * Whether any process on this computer has its current folder in the given one. Always false on
 * Windows, where this can't be found out.
 */
export async function isWorkedIn(folder: string): Promise<boolean> {
  const folders = process.platform === "linux" ? await linuxFolders() : await listedFolders();
  return folders.some((other) => isPathInside(other, folder));
}

async function linuxFolders(): Promise<string[]> {
  const pids = (await readdir("/proc")).filter((name) => /^\d+$/.test(name));
  // Processes of other users can't be read, and some end meanwhile.
  return await Promise.all(pids.map((pid) => readlink(`/proc/${pid}/cwd`).catch(() => "")));
}

async function listedFolders(): Promise<string[]> {
  if (process.platform !== "darwin") return [];
  const list = ["-a", "-d", "cwd", "-F", "n"];
  const { stdout } = await runProgram("/usr/sbin/lsof", list, { timeLimitMs: 10_000 });
  return stdout.text.split("\n").flatMap((line) => (line.startsWith("n") ? [line.slice(1)] : []));
}
