import { mkdtemp, readdir, readFile, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { TestProject } from "vitest/node";

declare module "vitest" {
  interface ProvidedContext {
    /** The folder with the home folders of all machines of this run. */
    machineFolder: string;
  }
}

/**
 * Ends at the end of the run everything that still runs on its machines, because a worker that was
 * killed closes none.
 */
export default async function clearMachines(project: TestProject): Promise<() => Promise<void>> {
  const folder = await mkdtemp(join(tmpdir(), "journeys-"));
  project.provide("machineFolder", folder);
  return async () => {
    for (const pid of await findProcesses((home) => home.startsWith(folder))) endProcess(pid);
    await rm(folder, { recursive: true, force: true, maxRetries: 5 });
  };
}

/** Finds processes by their home folder. */
export async function findProcesses(isWanted: (home: string) => boolean): Promise<number[]> {
  const pids = (await readdir("/proc")).filter((name) => /^\d+$/.test(name));
  const found = pids.map(async (pid) => {
    const variables = await readFile(`/proc/${pid}/environ`, "utf8").catch(() => "");
    const home = variables.split("\0").find((variable) => variable.startsWith("HOME="));
    return home && isWanted(home.slice("HOME=".length)) ? [Number(pid)] : [];
  });
  return (await Promise.all(found)).flat();
}

export function endProcess(pid: number): void {
  try {
    process.kill(pid, "SIGKILL");
  } catch {
    // The process has already ended.
  }
}
