import { windowsFolder, windowsSystemProgram } from "../platform/processFacts.js";

/**
 * How the program of a check is started. Windows' package managers are scripts for cmd.exe, so their
 * commands go through it, but only when no part of them can mean anything to it.
 */

type Platform = NodeJS.Platform;

export type CheckLaunch =
  | { file: string; args: string[]; argv0: string; verbatim: boolean }
  | { refused: "cmd-would-rewrite" };

const WIN32_SHELL_PACKAGE_MANAGERS: readonly string[] = ["npm", "pnpm", "yarn", "bun"];
const CHECK_ARG_RE = /^[A-Za-z0-9:_.@-]+$/;

/** Whether a command runs through cmd.exe. */
export function resolveCheckSpawn(
  command: readonly [string, ...string[]],
  platform: Platform = process.platform,
): boolean {
  return (
    platform === "win32" &&
    WIN32_SHELL_PACKAGE_MANAGERS.includes(command[0]) &&
    command.every((element) => CHECK_ARG_RE.test(element))
  );
}

/** `program` is the full path at which the command's first element was found. */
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
    // No AutoRun command, `!` stays itself, and the outer quotes are the ones that cmd.exe strips.
    args: ["/d", "/v:off", "/s", "/c", `"${line}"`],
    argv0: "cmd.exe",
    verbatim: true,
  };
}

/** Asks Windows' own look-ups to leave the current folder out, where the agent could write. */
const NO_CWD_LOOKUP = "NoDefaultCurrentDirectoryInExePath";

/** The whole environment of a check. Git's variables could make it look at another repository. */
export function checkEnv(
  env: Record<string, string> | null,
  platform: Platform = process.platform,
  environment: NodeJS.ProcessEnv = process.env,
): NodeJS.ProcessEnv {
  const own = Object.fromEntries(
    Object.entries(environment).filter(([name]) => !/^GIT_/i.test(name)),
  );
  if (platform !== "win32") return { ...own, ...env };
  // Names differ by more than letter case there, so a `PATH` must take the place of `Path`.
  const upper = (name: string) => name.toUpperCase();
  const isLookup = ([name]: [string, unknown]) => upper(name) === upper(NO_CWD_LOOKUP);
  const laid = Object.entries(env ?? {}).filter((entry) => !isLookup(entry));
  const taken = new Set([NO_CWD_LOOKUP, ...laid.map(([name]) => name)].map(upper));
  const inherited = Object.entries(own).filter(([name]) => !taken.has(upper(name)));
  return Object.fromEntries([...inherited, ...laid, [NO_CWD_LOOKUP, "1"]]);
}

/** The tool that cmd.exe says it couldn't find, and whether that is the check's own program. */
export function cmdNotRecognized(
  output: string,
  name: string,
): { tool: string; asWritten: boolean } | null {
  const said = /'([^'\r\n]*)' is not recognized as an internal or external command/i.exec(output);
  const tool = said?.[1];
  return tool === undefined ? null : { tool, asWritten: tool === name };
}
