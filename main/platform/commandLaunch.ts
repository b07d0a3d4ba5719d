import { existsSync, readFileSync } from "node:fs";
import path from "node:path";
import { findProgram } from "./findProgram.js";
import { windowsSystemProgram } from "./processFacts.js";

/** A program and its arguments, as a run or a launch requests them. */
export interface ProgramCommand {
  program: string;
  args: readonly string[];
}

/** What is needed to start a command's process. */
interface CommandProcess {
  program: string;
  args: readonly string[];
  /** On Windows, the command shell must get its line unchanged. */
  verbatimArguments: boolean;
}

/** On Windows, a batch file isn't a program and has to be started differently. */
export function processOfCommand({ program, args }: ProgramCommand): CommandProcess {
  if (process.platform !== "win32") return { program, args, verbatimArguments: false };
  const launch = resolveWindowsLaunch({ program, args });
  return launch.shell
    ? shellProcess(launch.file)
    : { program: launch.file, args: launch.args, verbatimArguments: false };
}

/**
 * The same for a program that continues after this process. Windows gives such a program no
 * console, and PowerShell ends without one, so the command shell opens a window for it.
 */
export function processInWindow(
  { program, args }: ProgramCommand,
  platform: NodeJS.Platform = process.platform,
): CommandProcess {
  if (platform !== "win32") return { program, args, verbatimArguments: false };
  const launch = resolveWindowsLaunch({ program, args });
  const line = launch.shell
    ? // Without `call`, the second shell would remove the first and the last quote.
      `"${windowsSystemProgram("cmd.exe")}" /d /v:off /c call ${launch.file}`
    : [launch.file, ...launch.args].map(shellWord).join(" ");
  // The empty title keeps the quoted program from being taken for one.
  return shellProcess(`start "" ${line}`);
}

const NO_FOLDER_SEARCH = "NoDefaultCurrentDirectoryInExePath";

/**
 * Keeps Windows from searching the current folder for the programs that a command names, since
 * agents can write there.
 */
export function withoutFolderSearch(
  environment: NodeJS.ProcessEnv,
  platform: NodeJS.Platform = process.platform,
): NodeJS.ProcessEnv {
  if (platform !== "win32") return environment;
  const others = Object.entries(environment).filter(
    ([name]) => name.toUpperCase() !== NO_FOLDER_SEARCH.toUpperCase(),
  );
  return Object.fromEntries([...others, [NO_FOLDER_SEARCH, "1"]]);
}

/** The full path of the program that a command starts, or null. */
export function findCommandProgram(name: string): string | null {
  return findProgram(name, { endings: COMMAND_ENDINGS });
}

/** On Windows, a command can also be a batch file. */
const COMMAND_ENDINGS = [".com", ".exe", ".bat", ".cmd"];

/** How to start a command on Windows. */
interface WindowsLaunch {
  /** The absolute path of the program, or the whole command line when the command shell is used. */
  file: string;
  args: string[];
  /** Uses the command shell, which is needed only for some batch files. */
  shell: boolean;
}

interface WindowsLaunchDeps {
  /** Finds the first program with this name and one of these endings on the search path. */
  find?: (name: string, endings: readonly string[]) => string | null;
  readFile?: (path: string) => string;
  exists?: (path: string) => boolean;
}

/**
 * Matches the script in a batch file that npm generated: `"%dp0%\node_modules\….js" %*`. Such a
 * script can be started directly with Node.js.
 */
const NPM_SHIM_ENTRY_RE = /"%dp0%\\(node_modules\\[^"\r\n]+?\.(?:js|cjs|mjs))"/i;
/** Matches the program in one that only starts a program: `"%dp0%\node_modules\….exe"   %*`. */
const NPM_SHIM_PROGRAM_RE = /^@?"%dp0%\\(node_modules\\[^"\r\n]+?\.exe)"\s+%\*\s*$/im;

class AgentProgramNotFoundError extends Error {
  readonly code = "ENOENT";

  constructor(program: string) {
    super(`Agent executable not found on PATH: ${program}`);
  }
}

/**
 * Avoids the command shell for native programs, and for batch files of npm that only start one or a
 * Node.js script.
 */
export function resolveWindowsLaunch(
  command: ProgramCommand,
  { find = findOnPath, readFile = readText, exists = existsSync }: WindowsLaunchDeps = {},
): WindowsLaunch {
  const args = [...command.args];
  const program = path.win32.isAbsolute(command.program)
    ? command.program
    : find(command.program, COMMAND_ENDINGS);
  if (program === null) throw new AgentProgramNotFoundError(command.program);
  if (/\.(?:exe|com)$/i.test(program)) return { file: program, args, shell: false };
  if (!/\.(?:cmd|bat)$/i.test(program)) {
    throw new Error(`Agent executable has an unsupported extension on Windows: ${program}`);
  }

  const folder = path.win32.dirname(program);
  const shim = contentOrEmpty(program, readFile);
  const started = NPM_SHIM_PROGRAM_RE.exec(shim)?.[1];
  const native = started && path.win32.join(folder, started);
  if (native && exists(native)) return { file: native, args, shell: false };
  const entry = NPM_SHIM_ENTRY_RE.exec(shim)?.[1];
  if (entry !== undefined) {
    const script = path.win32.join(folder, entry);
    const ownNode = path.win32.join(folder, "node.exe");
    const interpreter = exists(ownNode) ? ownNode : find("node", [".exe"]);
    if (interpreter !== null && exists(script)) {
      return { file: interpreter, args: [script, ...args], shell: false };
    }
  }
  return { file: windowsShimCommand({ program, args }), args: [], shell: true };
}

/** The outer quotes are removed by the shell. */
function shellProcess(line: string): CommandProcess {
  return {
    program: windowsSystemProgram("cmd.exe"),
    args: ["/d", "/v:off", "/s", "/c", `"${line}"`],
    verbatimArguments: true,
  };
}

/** Passes an argument through the command shell unchanged, except for line breaks. */
function shellWord(arg: string): string {
  const word = `"${escapedForWindows(arg.replace(/[\r\n\0]+/g, " "))}"`;
  // The shell replaces variables even inside quotes, and an inner quote would end them.
  return /["%]/.test(arg) ? word.replace(/[()%!^"<>&|]/g, "^$&") : word;
}

/** Quotes an argument in the way in which Windows programs parse their command line. */
export function quoteWindowsCommandArg(arg: string): string {
  return arg !== "" && !/[ \t"]/.test(arg) ? arg : `"${escapedForWindows(arg)}"`;
}

/** Backslashes have a special meaning only before a quote. */
function escapedForWindows(arg: string): string {
  return arg.replace(/(\\*)"/g, '$1$1\\"').replace(/\\+$/, "$&$&");
}

/**
 * The command shell replaces variables even inside quotes, so values that it could change are
 * refused.
 */
function windowsShimCommand({ program, args }: ProgramCommand): string {
  const parts = [program, ...args];
  if (parts.some((part) => /["%!\r\n\0]/.test(part))) {
    throw new Error(
      "This Windows command shim cannot safely accept quotes, percent signs, exclamation marks or control characters. Use a native executable or a simpler workspace path.",
    );
  }
  return parts.map((part) => `"${part}"`).join(" ");
}

function findOnPath(name: string, endings: readonly string[]): string | null {
  return findProgram(name, { endings });
}

function contentOrEmpty(file: string, readFile: (path: string) => string): string {
  try {
    return readFile(file);
  } catch {
    return "";
  }
}

function readText(file: string): string {
  return readFileSync(file, "utf8");
}
