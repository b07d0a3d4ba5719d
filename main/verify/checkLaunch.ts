import { withoutFolderSearch } from "../platform/commandLaunch.js";
import { windowsFolder, windowsSystemProgram } from "../platform/processFacts.js";

/**
 * How to start the program of a check. On Windows, package managers are scripts for cmd.exe, so
 * they are started through it, but only if no part of the command has a special meaning there.
 */

type Platform = NodeJS.Platform;

type CheckLaunch =
  | { file: string; args: string[]; argv0: string; verbatim: boolean }
  | { refused: "cmd-would-rewrite" };

const WIN32_SHELL_PACKAGE_MANAGERS: readonly string[] = ["npm", "pnpm", "yarn", "bun"];
const CHECK_ARG_RE = /^[A-Za-z0-9:_.@-]+$/;

/** Whether a command has to run through cmd.exe, and may. */
export function resolveCheckSpawn(
  command: readonly [string, ...string[]],
  platform: Platform = process.platform,
): boolean {
  return needsCmd(command[0], platform) && command.every((element) => CHECK_ARG_RE.test(element));
}

/** Whether this program is a script for cmd.exe. */
export function needsCmd(program: string, platform: Platform): boolean {
  return platform === "win32" && WIN32_SHELL_PACKAGE_MANAGERS.includes(program);
}

/** `program` is the full path at which the command's first part was found. */
export function checkLaunch(
  command: readonly [string, ...string[]],
  program: string,
  platform: Platform = process.platform,
  systemRoot: string = windowsFolder(),
): CheckLaunch {
  const [name, ...args] = command;
  if (!resolveCheckSpawn(command, platform)) {
    return { file: program, args, argv0: name, verbatim: false };
  }
  if (/[%"\r\n]/.test(program)) return { refused: "cmd-would-rewrite" };
  const line = [`"${program}"`, ...args].join(" ");
  return {
    file: windowsSystemProgram("cmd.exe", systemRoot || undefined),
    // Switches off AutoRun commands and the special meaning of `!`. The outer quotes are removed by
    // cmd.exe.
    args: ["/d", "/v:off", "/s", "/c", `"${line}"`],
    argv0: "cmd.exe",
    verbatim: true,
  };
}

/** An environment with a check's own variables in place of others with the same name. */
export function checkEnv(
  env: Record<string, string> | null,
  platform: Platform = process.platform,
  environment: NodeJS.ProcessEnv = process.env,
): NodeJS.ProcessEnv {
  if (platform !== "win32") return { ...environment, ...env };
  // Windows ignores the letter case of names, so `PATH` has to replace `Path`.
  const taken = new Set(Object.keys(env ?? {}).map((name) => name.toUpperCase()));
  const inherited = Object.entries(environment).filter(([name]) => !taken.has(name.toUpperCase()));
  return withoutFolderSearch({ ...Object.fromEntries(inherited), ...env }, platform);
}

/** In longer output, the message of cmd.exe is probably only quoted. */
export const NOT_RECOGNIZED_CHARS = 400;

/** The program that cmd.exe reports as missing, and whether it is the check's own program. */
export function cmdNotRecognized(
  output: string,
  name: string,
): { tool: string; asWritten: boolean } | null {
  const said = /'([^'\r\n]*)' is not recognized as an internal or external command/i.exec(output);
  const tool = said?.[1];
  return tool === undefined ? null : { tool, asWritten: tool === name };
}
