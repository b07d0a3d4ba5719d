import { HOOK_EXE, PROVISIONER_EXE } from "../agents/connectProvision.js";
import { pathSyntaxOf } from "../platform/paths.js";

/**
 * The coding agent runs the guard's hook command through a shell: `sh` on macOS and Linux; Git
 * Bash, PowerShell or cmd on Windows. All of them must read the same program, arguments and board
 * folder from one text. This module writes such commands and parses them again.
 */

export interface GuardHookCommand {
  /** The program as the shell reads it. */
  exe: string;
  board: string | null;
  /**
   * The command uses the connection helper with the argument `hook`, not the guard's own program.
   */
  multiplexed: boolean;
}

// Programs

/** Recognises the two programs that can act as the guard, by their file names. */
function guardProgramKind(program: string): "hook" | "helper" | undefined {
  const stem = (name: string) => name.toLowerCase().replace(/\.exe$/, "");
  const name = stem(fileNameOf(program));
  if (name === stem(HOOK_EXE)) return "hook";
  return name === stem(PROVISIONER_EXE) ? "helper" : undefined;
}

export function isHookProgram(program: string): boolean {
  return guardProgramKind(program) === "hook";
}

export function fileNameOf(path: string): string {
  return (
    path
      .replace(/^[A-Za-z]:/, "")
      .split(/[\\/]/)
      .at(-1) ?? ""
  );
}

/**
 * Whether the path means the same place from every folder. Hooks run wherever the agent was
 * started.
 */
export function isFullyQualified(path: string, platform = process.platform): boolean {
  if (platform !== "win32") return path.startsWith("/");
  return DRIVE_PATH.test(path) || /^[\\/]{2}(?![.?][\\/])[^\\/]+[\\/]+[^\\/]/.test(path);
}

const DRIVE_PATH = /^[A-Za-z]:[\\/]/;

// Which paths a hook command can carry

const CONTROL = /[\u0000-\u001f\u007f]/;
/** Characters that some shell on Windows interprets even inside double quotes. */
const WIN32_HOOK_UNSAFE = ['"', "$", "`", "%", "!", "\u201c", "\u201d", "\u201e"];
/** PowerShell treats these as a pattern when it searches for a program. */
const WIN32_PROGRAM_UNSAFE = ["[", "]"];

export function hookPathProblems(path: string, platform = process.platform): string[] {
  const control = CONTROL.test(path) ? ["it contains a control character"] : [];
  if (platform !== "win32") return control;
  const problems = [...contained(path, WIN32_HOOK_UNSAFE), ...control];
  if (/^[\\/]{2}/.test(path)) problems.push("it is a network folder (\\\\server\\share)");
  else if (path.includes("\\\\")) problems.push("it contains two backslashes in a row");
  // The backslash would escape the closing quote.
  if (path.endsWith("\\")) problems.push("it ends in a backslash");
  return problems;
}

export function programPathProblems(program: string, platform = process.platform): string[] {
  const problems = hookPathProblems(program, platform);
  if (platform === "win32") problems.push(...contained(program, WIN32_PROGRAM_UNSAFE));
  const isFull = platform === "win32" ? DRIVE_PATH.test(program) : program.startsWith("/");
  return problems.length === 0 && !isFull ? ["it is not a full path"] : problems;
}

function contained(path: string, characters: readonly string[]): string[] {
  return characters
    .filter((character) => path.includes(character))
    .map((character) => `it contains ${character}`);
}

/**
 * Why no hook command can contain this board's path. The operator has to move or rename the folder.
 */
export function recordPathProblem(board: string, platform = process.platform): string | null {
  const folder = pathSyntaxOf(platform).resolve(board);
  const problems = hookPathProblems(folder, platform);
  if (problems.length > 0) return problems.join("; ");
  return readsBack(null, folder, platform) ? null : READ_DIFFERENTLY;
}

/** Why no hook command can contain this program's path. It has to be installed elsewhere. */
export function programPathProblem(program: string, platform = process.platform): string | null {
  const problems = programPathProblems(program, platform);
  if (problems.length > 0) return problems.join("; ");
  const folder = platform === "win32" ? "C:\\Ostrand" : "/Ostrand";
  return readsBack(program, folder, platform) ? null : READ_DIFFERENTLY;
}

const READ_DIFFERENTLY = "a shell can read it differently";

function readsBack(program: string | null, board: string, platform: NodeJS.Platform): boolean {
  const command = railGuardCommand(program, board, platform);
  const read = command === null ? null : parseGuardHookCommand(command, platform);
  if (read?.board !== board) return false;
  return program === null || (read.exe === program && read.multiplexed === !isHookProgram(program));
}

/**
 * The user folder, if its name is the part that a hook command can't contain. The installer on
 * Windows offers no other place.
 */
export function userFolderCause(
  program: string,
  platform = process.platform,
  env = process.env,
): string | null {
  const { normalize, basename } = pathSyntaxOf("win32");
  const profile = env.USERPROFILE?.trim() ?? "";
  if (platform !== "win32" || !isFullyQualified(profile, platform)) return null;
  const folder = normalize(profile).replace(/\\+$/, "");
  if (!program.toLowerCase().startsWith(`${folder.toLowerCase()}\\`)) return null;
  const name = basename(folder);
  const unsafe = contained(name, [...WIN32_HOOK_UNSAFE, ...WIN32_PROGRAM_UNSAFE]);
  return unsafe.length > 0 || CONTROL.test(name) ? folder : null;
}

// Writing a command

/**
 * The guard command as the connection helper writes it, or null when it can't contain the paths.
 * Without a program, it names the script of a development build.
 */
export function railGuardCommand(
  program: string | null,
  board: string,
  platform = process.platform,
): string | null {
  return hookCommand("pretooluse", program, board, platform);
}

/** The same for the command that greets an agent at the start of a session. */
export function greetingCommand(program: string, board: string): string | null {
  return hookCommand("sessionstart", program, board, process.platform);
}

function hookCommand(
  event: "pretooluse" | "sessionstart",
  program: string | null,
  board: string,
  platform: NodeJS.Platform,
): string | null {
  if (hookPathProblems(board, platform).length > 0) return null;
  const tail = `${event} --board ${quoteHookWord(board, platform)}`;
  if (program === null) return `corvane-hook ${tail}`;
  if (programPathProblems(program, platform).length > 0) return null;
  const word =
    platform === "win32"
      ? // PowerShell takes a command that starts with a quote for a text and never runs it.
        program.slice(0, 2) + quoteHookWord(program.slice(2), platform)
      : quoteHookWord(program, platform);
  return isHookProgram(program) ? `${word} ${tail}` : `${word} hook ${tail}`;
}

function quoteHookWord(path: string, platform = process.platform): string {
  if (platform === "win32" || !/[$`"\\]/.test(path)) return `"${path}"`;
  return `'${path.replaceAll("'", `'"'"'`)}'`;
}

// Reading a command

/** Matches one part of a word, blanks, or anything that shells might read differently. */
const PIECES = {
  posix:
    /"(?<double>[^"]*)"|'(?<single>[^']*)'|(?<blank>[ \t]+)|(?<bare>[\w.:/=+,@-]+)|(?<other>.)/gs,
  // PowerShell interprets `@` and `,`, and not every shell accepts `'` as a quote.
  win32: /"(?<double>[^"]*)"|(?<blank>[ \t]+)|(?<bare>[\w.:/=+-]+)|(?<other>.)/gs,
};

/** A backslash before the closing quote would escape it. */
const DOUBLE_QUOTED_UNSAFE = {
  posix: /[$`\u0000-\u001f\u007f]|\\\\|\\$/,
  win32: /[$`%!\u201c-\u201e\u0000-\u001f\u007f]|\\\\|\\$/,
};

/** The words of a command, or null when shells might read it differently. */
export function tokenize(command: string, platform = process.platform): string[] | null {
  const shells = platform === "win32" ? "win32" : "posix";
  const words: string[] = [];
  let inWord = false;
  for (const { groups = {} } of command.matchAll(PIECES[shells])) {
    const { double, single, blank, bare } = groups;
    if (blank !== undefined) {
      inWord = false;
      continue;
    }
    if (double !== undefined && DOUBLE_QUOTED_UNSAFE[shells].test(double)) return null;
    if (single !== undefined && CONTROL.test(single)) return null;
    const text = double ?? single ?? bare;
    if (text === undefined) return null;
    words.push(inWord ? words.pop() + text : text);
    inWord = true;
  }
  return words;
}

/**
 * Parses `<program> [hook] pretooluse [--board <folder>]`. Any further word is refused, because it
 * could change what the hook does while a test still succeeds.
 */
export function parseGuardHookCommand(
  command: string,
  platform = process.platform,
): GuardHookCommand | null {
  const [exe, ...words] = tokenize(command, platform) ?? [];
  const kind = exe === undefined ? undefined : guardProgramKind(exe);
  if (exe === undefined || !kind) return null;
  // A relative path would depend on the agent's current folder.
  if (fileNameOf(exe) !== exe && !/^(?:[A-Za-z]:)?[\\/]/.test(exe)) return null;

  const multiplexed = kind === "helper";
  if (multiplexed && words.shift() !== "hook") return null;
  if (words.shift() !== "pretooluse") return null;
  const folder = boardArgument(words);
  return folder === null ? null : { exe, board: folder.trim() ? folder : null, multiplexed };
}

/** The folder that the last arguments name, or null when they aren't as expected. */
function boardArgument(words: readonly string[]): string | null {
  const [first = "", second, ...more] = words;
  if (words.length === 0) return "";
  if (second === undefined) return first.startsWith("--board=") ? first.slice(8) : null;
  return first === "--board" && more.length === 0 ? second : null;
}

// Other commands that are known again

/** Whether the command belongs to this application's guard, in any form. */
export function isGuardCommand(command: string): boolean {
  return /corvane-(?:hook|connect)/.test(command) && command.includes("pretooluse");
}

/**
 * Parses commands of earlier versions, which quoted paths without escaping anything. They are only
 * examined, never run as written.
 */
export function olderRailCommand(command: string): GuardHookCommand | null {
  const read = (exe: string, board = "", multiplexed = false) => ({
    exe,
    board: board.trim() ? board : null,
    multiplexed,
  });
  const [, program, board] = /^"(.+?)" hook pretooluse --board "(.*)"$/.exec(command) ?? [];
  if (program !== undefined && guardProgramKind(program) === "helper") {
    return read(program, board, true);
  }
  const ofScript = /^corvane-hook pretooluse --board "(.*)"$/.exec(command);
  return ofScript && read("corvane-hook", ofScript[1]);
}

/** The script of another copy that starts a guard, or a program with a similar name. */
export function launcherIn(command: string, platform = process.platform): string | null {
  const [program, script] = tokenize(command, platform) ?? [];
  const isOurs = (path: string) => /^corvane-/i.test(fileNameOf(path));
  if (program === undefined || guardProgramKind(program)) return null;
  if (isOurs(program)) return program;
  const isPython = /^(?:python(?:\d+(?:\.\d+)?)?|pythonw|py)(?:\.exe)?$/i.test(fileNameOf(program));
  return isPython && script && isOurs(script) && !guardProgramKind(script) ? script : null;
}

/** The program in a guard's command, for messages. */
export function guardProgramName(command: string, platform = process.platform): string {
  return (
    parseGuardHookCommand(command, platform)?.exe ??
    olderRailCommand(command)?.exe ??
    launcherIn(command, platform) ??
    command.slice(0, 300)
  );
}
