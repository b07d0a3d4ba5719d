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
    for (const pid of await findProcesses(folder)) endProcess(pid);
    await rm(folder, { recursive: true, force: true, maxRetries: 5 });
  };
}

/**
 * Finds processes whose environment or arguments name the folder. A browser that has been running
 * for a while has overwritten its environment.
 */
export async function findProcesses(folder: string): Promise<number[]> {
  const pids = (await readdir("/proc")).filter((name) => /^\d+$/.test(name));
  const found = pids.map(async (pid) => {
    const texts = ["environ", "cmdline"].map((file) =>
      readFile(`/proc/${pid}/${file}`, "utf8").catch(() => ""),
    );
    return (await Promise.all(texts)).some((text) => text.includes(folder)) ? [Number(pid)] : [];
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
