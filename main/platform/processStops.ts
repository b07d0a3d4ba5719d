import type { ChildProcess } from "node:child_process";
import { errorCodeOf, pause, waitWhile } from "./heldFiles.js";
import { hasExited, type ProgramResult, runProgram, TERM_GRACE_MS } from "./processes.js";
import { isProcessAlive, windowsSystemProgram } from "./processFacts.js";
import { type LiveProcess, readProcessTable } from "./processTable.js";

/**
 * Ways to stop a program together with the processes that it started. (`stopProcessAlone` stops
 * only the program itself.) `killProcessTree` asks first, so that git removes its lock files;
 * `killProcessTreeAtOnce` is for checks of a repository. Both miss processes that left the group
 * or, on Windows, whose parent had already ended. Agents often leave such processes behind, and
 * `stopProcesses` ends everything that can still be found.
 */

const TASKKILL_TIMEOUT_MS = 10_000;

/**
 * Stops a program and everything that it started. On systems other than Windows, its process group
 * is asked first and killed if it doesn't end.
 */
export async function killProcessTree(
  child: ChildProcess,
  taskkill: (pid: number) => Promise<boolean> = taskkillTree,
): Promise<void> {
  if (child.pid === undefined) return;
  if (process.platform === "win32") await stopWindowsTree(child, child.pid, taskkill);
  else await stopProcessGroup(child, child.pid);
}

async function stopProcessGroup(child: ChildProcess, pid: number): Promise<void> {
  const sent = signalGroup(pid, "SIGTERM");
  if (sent === "gone" && hasExited(child)) return;
  if (sent !== "sent") {
    child.kill("SIGKILL");
    return;
  }
  if (await groupEnds(pid, { withinMs: TERM_GRACE_MS, pollMs: 100 })) return;
  signalGroup(pid, "SIGKILL");
  await groupEnds(pid, { withinMs: TERM_GRACE_MS, pollMs: 100 });
}

/** Kills a program and everything that it started, without asking. */
export async function killProcessTreeAtOnce(child: ChildProcess, graceMs: number): Promise<void> {
  if (child.pid === undefined) return;
  if (process.platform === "win32") {
    await stopWindowsTree(child, child.pid, taskkillTree);
    return;
  }
  const sent = signalGroup(child.pid, "SIGKILL");
  if (sent === "gone" && hasExited(child)) return;
  if (sent === "sent") await groupEnds(child.pid, { withinMs: graceMs, pollMs: 50 });
  else child.kill("SIGKILL");
}

/** Kills the remaining processes of a group whose leader has ended. */
export function killRestOfGroup(pid: number): void {
  if (process.platform !== "win32") signalGroup(pid, "SIGKILL");
}

/**
 * Asks every process that `find` returns to end, and kills those that don't. `find` is called again
 * before each signal, because processes may start others, and the id of an ended one may be reused.
 * Each signal is sent at least once, even if the computer slept meanwhile. Returns the processes
 * that are still alive.
 */
export async function stopProcesses(find: () => Promise<LiveProcess[]>): Promise<LiveProcess[]> {
  for (const signal of ["SIGTERM", "SIGKILL"] as const) {
    const deadline = performance.now() + TERM_GRACE_MS;
    do {
      const living = await find();
      if (living.length === 0) return [];
      await Promise.all(living.map(({ pid }) => signalProcess(pid, signal)));
      const patience = signal === "SIGTERM" ? deadline - performance.now() : TERM_GRACE_MS / 2;
      await waitWhile(() => living.some(({ pid }) => isProcessAlive(pid)), patience);
    } while (performance.now() < deadline);
  }
  return await find();
}

/** Windows can't ask a process to end. */
async function signalProcess(pid: number, signal: NodeJS.Signals): Promise<void> {
  if (process.platform === "win32") {
    await runTaskkill(pid);
    return;
  }
  try {
    process.kill(pid, signal);
  } catch {
    // The process has just ended, or the signal isn't permitted. The next call of `find` shows
    // which.
  }
}

/**
 * On Windows, ends a process and all its descendants. Exit code 128 means that it was already gone.
 */
export function runTaskkill(pid: number): Promise<ProgramResult> {
  return runProgram(windowsSystemProgram("taskkill.exe"), ["/PID", String(pid), "/T", "/F"], {
    timeLimitMs: TASKKILL_TIMEOUT_MS,
  });
}

async function taskkillTree(pid: number): Promise<boolean> {
  const { end } = await runTaskkill(pid);
  return end.kind === "exited" && end.code === 0;
}

/** The program may be a mere launcher, so ending it alone would leave the real one running. */
export async function stopWindowsTree(
  child: ChildProcess,
  pid: number,
  taskkill: (pid: number) => Promise<boolean>,
): Promise<void> {
  // After the process has ended, its id may belong to another program.
  if (hasExited(child)) return;
  const stopped = await taskkill(pid).catch(() => false);
  if (!stopped) child.kill("SIGKILL");
}

function signalGroup(pid: number, signal: NodeJS.Signals | 0): "sent" | "gone" | "refused" {
  try {
    process.kill(-pid, signal);
    return "sent";
  } catch (error) {
    return errorCodeOf(error) === "ESRCH" ? "gone" : "refused";
  }
}

async function groupEnds(
  pid: number,
  { withinMs, pollMs }: { withinMs: number; pollMs: number },
): Promise<boolean> {
  const deadline = performance.now() + withinMs;
  const isGone = () => signalGroup(pid, 0) === "gone";
  while (!isGone()) {
    if (performance.now() >= deadline) return false;
    await pause(pollMs);
    // Reading the list of processes takes longer than most groups need to end.
    if (!isGone() && (await onlyAwaitsParents(pid))) return true;
  }
  return true;
}

/**
 * In a container, ended processes can keep their group for long. Only Linux lists the others quickly.
 */
async function onlyAwaitsParents(group: number): Promise<boolean> {
  if (process.platform !== "linux") return false;
  const living = await readProcessTable().catch(() => null);
  return living?.every(({ groupId }) => groupId !== group) === true;
}
