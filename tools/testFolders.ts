import { readdirSync, readFileSync, rmSync } from "node:fs";

/** Removes a folder of the tests once this process ends, also with Ctrl+C. */
export function removeAtExit(folder: string): void {
  process.once("exit", () => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }));
}

/**
 * The same for a folder in which programs run, which are ended first. After Ctrl+C no worker closes
 * its own. The folder's name must be unique, and no beginning of another.
 */
export function clearAtExit(folder: string): void {
  process.once("exit", () => {
    // What one of them starts at this moment is found by the next look.
    for (let look = 0; look < 20; look += 1) {
      const left = findProcesses(folder);
      if (left.length === 0) break;
      left.forEach(endProcess);
    }
  });
  removeAtExit(folder);
}

/**
 * Finds processes whose environment or arguments name the folder. A browser that has been running
 * for a while has overwritten its environment. Only Linux shows them in files.
 */
export function findProcesses(folder: string): number[] {
  if (process.platform !== "linux") return [];
  const names = (file: string) => {
    try {
      return readFileSync(file, "utf8").includes(folder);
    } catch {
      // The process has ended.
      return false;
    }
  };
  return readdirSync("/proc")
    .filter((name) => /^\d+$/.test(name))
    .filter((pid) => names(`/proc/${pid}/environ`) || names(`/proc/${pid}/cmdline`))
    .map(Number);
}

export function endProcess(pid: number): void {
  try {
    process.kill(pid, "SIGKILL");
  } catch {
    // The process has already ended.
  }
}
