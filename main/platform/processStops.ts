import type { ChildProcess } from "node:child_process";
import { errorCodeOf, pause, waitWhile } from "./heldFiles.js";
import { hasExited, type ProgramResult, runProgram, TERM_GRACE_MS } from "./processes.js";
import { isProcessAlive, windowsSystemProgram } from "./processFacts.js";
import type { LiveProcess } from "./processTable.js";

/**
 * The ways to stop a program together with what it started (`stopProcessAlone` stops it alone). They
 * differ on purpose: git removes its locks when it is asked first, and a check of the repository is
 * ended at once; what left the group, or whose parent had already exited on Windows, lives on. An
 * agent starts much that does so, and `stopProcesses` ends whatever the process table still tells of.
 */

const TASKKILL_TIMEOUT_MS = 10_000;

/**
 * Stops a program and everything it started: outside Windows the group that it leads is asked, and
 * ended when it doesn't listen.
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

/** Ends a program and everything it started, without asking. */
export async function killProcessTreeAtOnce(
  child: ChildProcess,
  graceMs: number,
  taskkill: (pid: number) => Promise<boolean> = taskkillTree,
): Promise<void> {
  if (child.pid === undefined) return;
  if (process.platform === "win32") {
    await stopWindowsTree(child, child.pid, taskkill);
    return;
  }
  const sent = signalGroup(child.pid, "SIGKILL");
  if (sent === "gone" && hasExited(child)) return;
  if (sent === "sent") await groupEnds(child.pid, { withinMs: graceMs, pollMs: 50 });
  else child.kill("SIGKILL");
}

/** Ends what is left of the group that an exited program led. */
export function killRestOfGroup(pid: number): void {
  if (process.platform !== "win32") signalGroup(pid, "SIGKILL");
}

/** `stopProcesses` never takes longer, up to the last look at the process table. */
export const STOP_PROCESSES_WITHIN_MS = 3 * TERM_GRACE_MS;

/**
 * Asks every process that `find` names to end, and ends those that don't listen. It looks anew before
 * each signal: a process may start others meanwhile, and the id of an ended one may go to a stranger.
 * Answers what still lives.
 */
export async function stopProcesses(find: () => Promise<LiveProcess[]>): Promise<LiveProcess[]> {
  const begun = performance.now();
  for (;;) {
    const living = await find();
    const elapsed = performance.now() - begun;
    if (living.length === 0 || elapsed >= 2 * TERM_GRACE_MS) return living;
    const asks = elapsed < TERM_GRACE_MS;
    await Promise.all(living.map(({ pid }) => signalProcess(pid, asks ? "SIGTERM" : "SIGKILL")));
    const patience = asks ? TERM_GRACE_MS - elapsed : TERM_GRACE_MS / 2;
    await waitWhile(() => living.some(({ pid }) => isProcessAlive(pid)), patience);
  }
}

/** Windows has no way to ask. */
async function signalProcess(pid: number, signal: NodeJS.Signals): Promise<void> {
  if (process.platform === "win32") {
    await runTaskkill(pid);
    return;
  }
  try {
    process.kill(pid, signal);
  } catch {
    // It has just ended, or the system doesn't allow it; the next look tells which.
  }
}

/**
 * Windows: ends a process and all found below it. The result tells a process that was already gone
 * (exit code 128) from one that may not be stopped.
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

/** The program on PATH can be a mere launcher: ending it alone would leave the real one running. */
export async function stopWindowsTree(
  child: ChildProcess,
  pid: number,
  taskkill: (pid: number) => Promise<boolean>,
): Promise<void> {
  // The id of an exited process may already belong to another program.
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
  while (signalGroup(pid, 0) !== "gone") {
    if (performance.now() >= deadline) return false;
    await pause(pollMs);
  }
  return true;
}
