import type { ChildProcess } from "node:child_process";
import { errorCodeOf, pause } from "./heldFiles.js";
import { hasExited, type ProgramResult, runProgram, TERM_GRACE_MS } from "./processes.js";
import { windowsSystemProgram } from "./processFacts.js";

/**
 * The ways to stop a program together with what it started (`stopProcessAlone` stops it alone). They
 * differ on purpose: git removes its locks when it is asked first, a check of the repository is ended
 * at once, and an agent's own children are never touched.
 *
 * None of them proves that everything has ended. A process that left the group, or whose parent had
 * already exited on Windows, can't be found.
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
