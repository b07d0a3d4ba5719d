import { existsSync } from "node:fs";
import { homedir } from "node:os";
import path from "node:path";
import { normalizeExecName } from "../../common/agents/headlessExec.js";
import {
  findCommandProgram,
  type ProgramCommand,
  processOfCommand,
} from "../platform/commandLaunch.js";

/** How to start an agent's program. */
export function processOfAgent({ program, args }: ProgramCommand) {
  return processOfCommand({ program: program === "claude" ? resolveClaudeCmd() : program, args });
}

/**
 * Whether a command starts Claude Code. A board can also name it `claude.exe`, or `Claude` where the
 * letter case doesn't matter.
 */
export function startsClaude(command: string): boolean {
  return normalizeExecName(command) === "claude";
}

/** The same for Codex. */
export function startsCodex(command: string): boolean {
  return normalizeExecName(command) === "codex";
}

/** The full path of an agent's program. Null if it isn't installed. */
export function findAgentProgram(program: string): string | null {
  return findCommandProgram(program === "claude" ? resolveClaudeCmd() : program);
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
