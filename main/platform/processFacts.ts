import { readFileSync } from "node:fs";
import path from "node:path";
import { errorCodeOf } from "./heldFiles.js";

/** Whether a process has this id. One that belongs to somebody else counts too. */
export function isProcessAlive(pid: number): boolean {
  // Zero and negative numbers name groups of processes, not one of them.
  if (!Number.isInteger(pid) || pid <= 0) return false;
  try {
    process.kill(pid, 0);
  } catch (error) {
    if (errorCodeOf(error) !== "EPERM") return false;
  }
  return !onlyAwaitsParent(pid);
}

/**
 * An ended process keeps its id until its parent has noticed, which can take for ever in a
 * container. Only Linux tells this in a file.
 */
function onlyAwaitsParent(pid: number): boolean {
  if (process.platform !== "linux") return false;
  try {
    const facts = readFileSync(`/proc/${pid}/stat`, "latin1");
    // The name before it may itself hold brackets.
    return facts.charAt(facts.lastIndexOf(")") + 2) === "Z";
  } catch {
    return false;
  }
}

const BOOTED_AT_MS = Math.round(Date.now() - process.uptime() * 1000);

/**
 * When this process started, in milliseconds since 1970. With the process id it names one process
 * for good, since ids are used again.
 */
export function ownBootedAtMs(): number {
  return BOOTED_AT_MS;
}

/** Two threads of one process work the instant out for themselves, a few milliseconds apart. */
const BOOT_INSTANT_TOLERANCE_MS = 5000;

export function sameBootInstant(one: number, other: number): boolean {
  return Math.abs(one - other) <= BOOT_INSTANT_TOLERANCE_MS;
}

/** The folder that Windows is installed in. */
export function windowsFolder(environment: NodeJS.ProcessEnv = process.env): string {
  return environment.SystemRoot?.trim() || environment.windir?.trim() || "C:\\Windows";
}

/** A program of Windows itself, never whichever one of that name comes first on PATH. */
export function windowsSystemProgram(
  name: "cmd.exe" | "reg.exe" | "rundll32.exe" | "taskkill.exe" | "where.exe",
  folder = windowsFolder(),
): string {
  return path.win32.join(folder, "System32", name);
}
