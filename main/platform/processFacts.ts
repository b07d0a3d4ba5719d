import { readFileSync } from "node:fs";
import path from "node:path";
import { errorCodeOf } from "./heldFiles.js";

/** Whether a process with this id exists, including those of other users. */
export function isProcessAlive(pid: number): boolean {
  // Zero and negative numbers refer to groups of processes.
  if (!Number.isInteger(pid) || pid <= 0) return false;
  try {
    process.kill(pid, 0);
  } catch (error) {
    if (errorCodeOf(error) !== "EPERM") return false;
  }
  return !onlyAwaitsParent(pid);
}

/**
 * After a process has ended, its id remains until its parent has noticed. In a container, that may
 * never happen. Only Linux shows this in a file.
 */
function onlyAwaitsParent(pid: number): boolean {
  if (process.platform !== "linux") return false;
  try {
    const facts = readFileSync(`/proc/${pid}/stat`, "latin1");
    // The name before it may contain brackets too.
    return facts.charAt(facts.lastIndexOf(")") + 2) === "Z";
  } catch {
    return false;
  }
}

const BOOTED_AT_MS = Math.round(Date.now() - process.uptime() * 1000);

/**
 * When this process started, in milliseconds since 1970. Together with the process id, this
 * identifies the process even after its id was reused.
 */
export function ownBootedAtMs(): number {
  return BOOTED_AT_MS;
}

/** Two threads of one process calculate this time separately, with slightly different results. */
const BOOT_INSTANT_TOLERANCE_MS = 5000;

export function sameBootInstant(one: number, other: number): boolean {
  return Math.abs(one - other) <= BOOT_INSTANT_TOLERANCE_MS;
}

/** The folder in which Windows is installed. */
export function windowsFolder(): string {
  return process.env.SystemRoot?.trim() || process.env.windir?.trim() || "C:\\Windows";
}

/**
 * The full path of one of Windows' own programs, so that no other program of that name on PATH is
 * used.
 */
export function windowsSystemProgram(
  name: "cmd.exe" | "reg.exe" | "rundll32.exe" | "taskkill.exe",
  folder = windowsFolder(),
): string {
  return path.win32.join(folder, "System32", name);
}
