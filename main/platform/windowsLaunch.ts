import { existsSync, readFileSync } from "node:fs";
import path from "node:path";
import { runProgramSync } from "./processes.js";
import { windowsSystemProgram } from "./processFacts.js";

/** A program and its arguments, as a run or a wake asks for them. */
export interface ProgramCommand {
  program: string;
  args: readonly string[];
}

/** How a command is started on Windows. */
interface WindowsLaunch {
  /** An absolute program path; for a shell launch the whole command line. */
  file: string;
  args: string[];
  /** Through the command shell: only for a batch file that can't be unwrapped. */
  shell: boolean;
}

interface WindowsLaunchDeps {
  /** Where the search path has the program, in its order. Throws when it has none. */
  where?: (name: string) => string[];
  readFile?: (path: string) => string;
  exists?: (path: string) => boolean;
}

/**
 * The script of a command shim as the package manager writes it: `"%dp0%\node_modules\….js" %*`.
 * Started by its interpreter, it needs no command shell.
 */
const NPM_SHIM_ENTRY_RE = /"%dp0%\\(node_modules\\[^"\r\n]+?\.(?:js|cjs|mjs))"/i;

class ProgramNotFoundError extends Error {
  readonly code = "ENOENT";

  constructor(program: string) {
    super(`Agent executable not found on PATH: ${program}`);
  }
}

/** Native programs and unwrapped shims start without a command shell. */
export function resolveWindowsLaunch(
  command: ProgramCommand,
  { where = defaultWhere, readFile = readText, exists = existsSync }: WindowsLaunchDeps = {},
): WindowsLaunch {
  const args = [...command.args];
  const find = (name: string, ending: RegExp) => {
    try {
      return where(name).find((hit) => ending.test(hit));
    } catch {
      return undefined;
    }
  };

  const program = path.win32.isAbsolute(command.program)
    ? command.program
    : find(command.program, /\.(?:exe|com|cmd|bat)$/i);
  if (program === undefined) throw new ProgramNotFoundError(command.program);
  if (/\.(?:exe|com)$/i.test(program)) return { file: program, args, shell: false };
  if (!/\.(?:cmd|bat)$/i.test(program)) {
    throw new Error(`Agent executable has an unsupported extension on Windows: ${program}`);
  }

  const entry = NPM_SHIM_ENTRY_RE.exec(textOrEmpty(program, readFile))?.[1];
  if (entry !== undefined) {
    const folder = path.win32.dirname(program);
    const script = path.win32.join(folder, entry);
    const ownNode = path.win32.join(folder, "node.exe");
    const interpreter = exists(ownNode) ? ownNode : find("node", /\.exe$/i);
    if (interpreter !== undefined && exists(script)) {
      return { file: interpreter, args: [script, ...args], shell: false };
    }
  }
  return { file: windowsShimCommand({ program, args }), args: [], shell: true };
}

/** What the process is made from. The command shell gets its line untouched. */
export function processOfLaunch({ file, args, shell }: WindowsLaunch): {
  program: string;
  args: string[];
  verbatimArguments: boolean;
} {
  return shell
    ? {
        program: windowsSystemProgram("cmd.exe"),
        args: ["/d", "/s", "/c", `"${file}"`],
        verbatimArguments: true,
      }
    : { program: file, args, verbatimArguments: false };
}

/** The command shell expands variables even inside quotes, so a value it could change is refused. */
function windowsShimCommand({ program, args }: ProgramCommand): string {
  const parts = [program, ...args];
  if (parts.some((part) => /["%!\r\n\0]/.test(part))) {
    throw new Error(
      "This Windows command shim cannot safely accept quotes, percent signs, exclamation marks or control characters. Use a native executable or a simpler workspace path.",
    );
  }
  return parts.map((part) => `"${part}"`).join(" ");
}

function defaultWhere(name: string): string[] {
  const { end, stdout } = runProgramSync(windowsSystemProgram("where.exe"), [name], {
    timeLimitMs: 3000,
  });
  if (end.kind !== "exited" || end.code !== 0) throw new ProgramNotFoundError(name);
  return stdout.text
    .split(/\r?\n/)
    .map((line) => line.trim())
    .filter(Boolean);
}

function textOrEmpty(file: string, readFile: (path: string) => string): string {
  try {
    return readFile(file);
  } catch {
    return "";
  }
}

function readText(file: string): string {
  return readFileSync(file, "utf8");
}
