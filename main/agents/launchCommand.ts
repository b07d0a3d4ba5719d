import {
  DANGEROUS_LEADING_EXECUTABLES,
  normalizeExecName,
} from "../../common/agents/headlessExec.js";
import { singleLine } from "../../common/board/signalText.js";
import type { LaunchContext } from "./wakeCommands.js";

/*
 * A custom launch command is one line of the operator's own: a program, its options, and
 * placeholders. It lies on the board, where agents can write, so it is tested and approved before
 * it runs. No shell reads it: this module cuts it into words, and a value never leaves its word.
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

/** No chaining, redirection or substitution, and no program that runs any code it is given. */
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

/** The names a program may go by: its first folder, which catches `cmd/c …`, and its file. */
function programNames(program: string): string[] {
  const segments = program.split(/[\\/]/).filter(Boolean);
  return [segments.at(0), segments.at(-1)]
    .map((segment) => normalizeExecName(segment ?? ""))
    .filter(Boolean);
}

/** The text with its placeholders filled. A whole command so filled is only tested, never run. */
export function expandLaunchCommand(command: string, context: LaunchContext): string {
  return command.replace(PLACEHOLDER_RE, (_, name: (typeof PLACEHOLDERS)[number]) =>
    singleLine(context[name] ?? ""),
  );
}

interface LaunchMachine {
  platform: NodeJS.Platform;
  env: NodeJS.ProcessEnv;
}

/** The program and its arguments. An empty value leaves an empty argument. */
export function launchWords(
  command: string,
  context: LaunchContext,
  machine: LaunchMachine = process,
): string[] {
  return cutIntoWords(command, machine).map((word) => {
    const filled = expandLaunchCommand(word, context);
    // No value may pass for an option.
    return filled.startsWith("-") && !word.startsWith("-") ? ` ${filled}` : filled;
  });
}

/** As the platform's shell would: quotes hold a word together, variables and `~/` are filled in. */
export function cutIntoWords(command: string, { platform, env }: LaunchMachine): string[] {
  return platform === "win32" ? windowsWords(command, env) : posixWords(command, env);
}

function windowsWords(command: string, env: NodeJS.ProcessEnv): string[] {
  const text = command.replace(/%([^%]+)%/g, (written, name: string) => env[name] ?? written);
  return (text.match(/(?:"[^"]*(?:"|$)|[^\s"])+/g) ?? []).map((word) => word.replaceAll('"', ""));
}

/** One piece of a command: a quoted text, an escaped character, a variable, blanks, or plain text. */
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
      // Unquoted, a variable can hold several words, or none.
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
