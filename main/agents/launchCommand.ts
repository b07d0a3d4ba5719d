import {
  DANGEROUS_LEADING_EXECUTABLES,
  normalizeExecName,
} from "../../common/agents/headlessExec.js";
import { singleLine } from "../../common/lib/signalText.js";
import type { LaunchContext } from "./wakeCommands.js";

/**
 * A custom launch command is one line: a program, its options, and placeholders. It is stored on
 * the board, where agents can edit it, so it is checked and must be approved before it runs. No
 * shell is involved: this module splits it into words, and a value always stays within its word.
 */

const PLACEHOLDERS = [
  "agentId",
  "boardFolderPath",
  "handoffPath",
  "inboxPath",
  "mode",
  "packetPath",
  "prompt",
  "sourcePath",
  "taskId",
  "title",
  "workingDirectory",
] as const satisfies readonly (keyof LaunchContext)[];

const PLACEHOLDER_RE = new RegExp(`\\{(${PLACEHOLDERS.join("|")})\\}`, "g");

/**
 * Whether the command has no chaining, redirection or substitution, and doesn't begin with a
 * program that runs arbitrary code.
 */
export function isSafeCustomLaunchCommand(command: string): boolean {
  return !/[&|;<>`\r\n]|\$\(|\$\{/.test(command) && isAllowedProgram(leadingWord(command));
}

export function isAllowedProgram(program: string): boolean {
  const names = programNames(program);
  return names.length > 0 && !names.some((name) => DANGEROUS_LEADING_EXECUTABLES.has(name));
}

function leadingWord(command: string): string {
  const text = command.trim();
  const word = text.startsWith('"') ? text.slice(1).split('"', 1) : text.split(/\s/, 1);
  return word[0] ?? "";
}

/**
 * The names by which a program may be known: its file name, and the first part of its path, which
 * catches `cmd/c …`.
 */
function programNames(program: string): string[] {
  const segments = program.split(/[\\/]/).filter(Boolean);
  return [segments.at(0), segments.at(-1)]
    .map((segment) => normalizeExecName(segment ?? ""))
    .filter(Boolean);
}

/**
 * The text with its placeholders filled in. Use the result for a whole command only to check it,
 * never to run it.
 */
export function expandLaunchCommand(command: string, context: LaunchContext): string {
  return command.replace(PLACEHOLDER_RE, (_, name: (typeof PLACEHOLDERS)[number]) =>
    singleLine(context[name] ?? ""),
  );
}

interface LaunchMachine {
  platform: NodeJS.Platform;
  env: NodeJS.ProcessEnv;
}

/** The program and its arguments. An empty value gives an empty argument. */
export function launchWords(
  command: string,
  context: LaunchContext,
  machine: LaunchMachine = process,
): string[] {
  return cutIntoWords(command, machine).map((word) => {
    const filled = expandLaunchCommand(word, context);
    // Keeps a value from being read as an option.
    return filled.startsWith("-") && !word.startsWith("-") ? ` ${filled}` : filled;
  });
}

/**
 * Splits like the platform's shell: quotes hold a word together, and variables and `~/` are
 * replaced.
 */
export function cutIntoWords(command: string, { platform, env }: LaunchMachine): string[] {
  return platform === "win32" ? windowsWords(command, env) : posixWords(command, env);
}

function windowsWords(command: string, env: NodeJS.ProcessEnv): string[] {
  const text = command.replace(/%([^%]+)%/g, (written, name: string) => env[name] ?? written);
  return (text.match(/(?:"[^"]*(?:"|$)|[^\s"])+/g) ?? []).map((word) => word.replaceAll('"', ""));
}

/** One part of a command: quoted text, an escaped character, a variable, blanks, or plain text. */
const POSIX_PIECE =
  /'(?<single>[^']*)(?:'|$)|"(?<double>(?:\\.|[^"\\])*)(?:"|$)|\\(?<escaped>.?)|\$(?<variable>[A-Za-z_]\w*)|(?<blank>\s+)|(?<plain>[^\s'"\\$]+|\$)/g;

function posixWords(command: string, env: NodeJS.ProcessEnv): string[] {
  const words: string[] = [];
  let word: string | undefined;
  const add = (text: string) => {
    word = (word ?? "") + text;
  };
  const endWord = () => {
    if (word !== undefined) words.push(word);
    word = undefined;
  };

  for (const { groups = {} } of command.matchAll(POSIX_PIECE)) {
    const { single, double, escaped, variable, blank, plain } = groups;
    if (blank !== undefined) {
      endWord();
    } else if (variable !== undefined) {
      // Without quotes, a variable can give several words or none.
      for (const piece of (env[variable] ?? "").split(/(\s+)/)) {
        if (/^\s+$/.test(piece)) endWord();
        else if (piece !== "") add(piece);
      }
    } else if (double !== undefined) {
      add(
        double.replace(
          /\\([\\"$`])|\$([A-Za-z_]\w*)/g,
          (_, literal?: string, name?: string) => literal ?? env[name ?? ""] ?? "",
        ),
      );
    } else if (word === undefined && plain?.startsWith("~/")) {
      add((env.HOME ?? "~") + plain.slice(1));
    } else {
      add(single ?? escaped ?? plain ?? "");
    }
  }
  endWord();
  return words;
}
