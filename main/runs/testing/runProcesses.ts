import { type ChildProcess, spawn } from "node:child_process";
import { readdirSync, readFileSync } from "node:fs";
import { readFile, writeFile } from "node:fs/promises";
import path from "node:path";
import { onTestFinished, vi } from "vitest";
import type { RunRecord } from "../../../common/runs/runs.js";
import { createRunTempDir, registerRunChild } from "../leftovers/runTempLifecycle.js";
import { createRunRecord } from "../runRecords.js";

/** The command lines of all processes with this home folder, except the test itself. */
export function processesAt(home = process.env.HOME): string[] {
  const pids = readdirSync("/proc").filter((name) => /^\d+$/.test(name));
  return pids.flatMap((pid) => {
    if (Number(pid) === process.pid) return [];
    try {
      const environment = readFileSync(`/proc/${pid}/environ`, "utf8").split("\0");
      const command = readFileSync(`/proc/${pid}/cmdline`, "utf8").split("\0").join(" ").trim();
      return command && environment.includes(`HOME=${home}`) ? command : [];
    } catch {
      return [];
    }
  });
}

/**
 * Prevents this process from sending signals until the returned function is called, as if the
 * processes belonged to another user.
 */
export function refuseSignals(): () => void {
  const kill = process.kill.bind(process);
  const refused = vi.spyOn(process, "kill").mockImplementation((pid, signal) => {
    if (signal === 0) return kill(pid, signal);
    throw Object.assign(new Error("kill EPERM"), { code: "EPERM" });
  });
  const allow = () => refused.mockRestore();
  onTestFinished(allow);
  return allow;
}

/** The processes of a run are found by its id, and other tests run at the same moment. */
export const ownRunId = (number: number) => `run-${number}-${process.pid}`;

/** The record of a run at its start. */
export function startedRun(runId: string, pid: number): RunRecord {
  const task = { boardFolderPath: "/board", taskId: "TASK-0007", agent: "codex", mode: "execute" };
  const paths = { packetPath: "/board/packet.md", handoffPath: "/board/task.md", workspace: null };
  return { ...createRunRecord({ ...task, ...paths }), runId, pid };
}

/** Starts a process that is ended together with the test. */
export function startProcess(
  program: string,
  args: readonly string[],
  environment: NodeJS.ProcessEnv = {},
): ChildProcess & { pid: number } {
  const env = { ...process.env, ...environment };
  const started = spawn(program, [...args], { stdio: "ignore", env });
  onTestFinished(() => void started.kill("SIGKILL"));
  return Object.assign(started, { pid: started.pid ?? 0 });
}

export const startSleeper = () => startProcess("sleep", ["60"]);

/** Records a run whose application has ended. */
export async function recordRun(
  base: string,
  runId: string,
  pid: number,
  changes: object = {},
): Promise<void> {
  const run = startedRun(runId, pid);
  const marker = path.join(await createRunTempDir(run, base), ".cv-run.json");
  await registerRunChild(run, null, base);
  const recorded = JSON.parse(await readFile(marker, "utf8"));
  await writeFile(marker, JSON.stringify({ ...recorded, ownerPid: 99999999, ...changes }));
}
