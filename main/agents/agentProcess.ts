import { existsSync } from "node:fs";
import { homedir } from "node:os";
import path from "node:path";
import { normalizeExecName } from "../../common/agents/headlessExec.js";
import {
  findCommandProgram,
  type ProgramCommand,
  processOfCommand,
} from "../platform/commandLaunch.js";
import { findProgram, ProgramNotFoundError, pathEntries } from "../platform/findProgram.js";

/** How to start an agent's program. Throws if it isn't installed. */
export function processOfAgent({ program, args }: ProgramCommand) {
  const found = findAgentProgram(program);
  if (found === null) throw new ProgramNotFoundError(program);
  return processOfCommand({ program: found, args });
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
  if (platform === "win32") return findCommandProgram(name);
  // WSL also searches the folders of Windows. There, npm puts a script beside the `.cmd`, which looks
  // like a program and can't run on Linux.
  const isOfWindows = (folder: string) =>
    platform === "linux" && existsSync(path.join(folder, `${name}.cmd`));
  const searched = [
    ...pathEntries(env.PATH ?? "", platform).filter((folder) => !isOfWindows(folder)),
    ...INSTALLERS_FOLDERS.map((folder) => path.join(homedir(), folder)),
  ];
  return findProgram(name, { environment: { PATH: searched.join(path.delimiter) } });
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
