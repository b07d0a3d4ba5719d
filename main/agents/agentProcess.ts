import { existsSync } from "node:fs";
import { homedir } from "node:os";
import path from "node:path";
import { type ProgramCommand, processOfCommand } from "../platform/commandLaunch.js";

/** How to start an agent's program. */
export function processOfAgent({ program, args }: ProgramCommand) {
  return processOfCommand({ program: program === "claude" ? resolveClaudeCmd() : program, args });
}

/** The program's own installer uses a folder that often isn't on the search path. */
export function resolveClaudeCmd(
  home = homedir(),
  exists: (file: string) => boolean = existsSync,
): string {
  const name = process.platform === "win32" ? "claude.exe" : "claude";
  const installed = path.join(home, ".local", "bin", name);
  return exists(installed) ? installed : "claude";
}
