import { existsSync } from "node:fs";
import { homedir } from "node:os";
import path from "node:path";
import { isManagedRunAgent } from "../../common/agents/agentPrograms.js";
import { normalizeExecName } from "../../common/agents/headlessExec.js";
import {
  findCommandProgram,
  type ProgramCommand,
  processOfCommand,
} from "../platform/commandLaunch.js";
import { findProgram, ProgramNotFoundError, pathEntries } from "../platform/findProgram.js";

/** How to start an agent's program. Throws if it isn't installed. */
export function processOfAgent({ program, args }: ProgramCommand) {
  // A board's own program can lie in the project's environment, which is on the run's search path.
  if (!isManagedRunAgent(program)) return processOfCommand({ program, args });
  const found = findAgentProgram(program);
  // On Windows, the next step refuses it in its own words.
  if (found === null && process.platform !== "win32") throw new ProgramNotFoundError(program);
  return processOfCommand({ program: found ?? program, args });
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

/**
 * Where installers put Codex, Kimi, and Claude Code in its earlier versions. Only terminals that are
 * opened later search there.
 */
const INSTALLERS_FOLDERS = [".local/bin", ".kimi-code/bin", ".claude/local"];

/** The full path of an agent's program. Null if it isn't installed. */
export function findAgentProgram(program: string): string | null {
  const { env, platform } = process;
  const name = program === "claude" ? resolveClaudeCmd() : program;
  if (platform === "win32" || !isManagedRunAgent(program)) return findCommandProgram(name);
  const installers = INSTALLERS_FOLDERS.map((folder) => path.join(homedir(), folder));
  for (const folder of [...pathEntries(env.PATH ?? "", platform), ...installers]) {
    const found = findProgram(name, { environment: { PATH: folder } });
    // WSL also searches the folders of Windows. There, npm puts a script beside the `.cmd`, which looks
    // like a program and can't run on Linux.
    const isOfWindows = platform === "linux" && existsSync(`${found}.cmd`);
    if (found !== null && !isOfWindows) return found;
  }
  return null;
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
