import { join, resolve } from "node:path";
import { type ShellPlace, type SimpleCommand, UNKNOWN, withoutAssignments } from "./shellScope.js";
import { PROCESS_OUTPUT, readShellText } from "./shellText.js";
import type { Dialect, Unread } from "./shellWords.js";

/**
 * Finds the programs that a command text really starts. Many commands merely start another one or
 * contain a whole command text, which the rules would otherwise miss.
 */

export interface Call {
  /**
   * In lower case, without folder and file extension. For git it includes the subcommand, as in
   * `git reset`. Empty when the program can't be determined.
   */
  name: string;
  args: string[];
  /** The folder in which it runs, or undefined when that isn't known. */
  folder: string | undefined;
  /** Files from which its input is redirected. */
  reads: string[];
  writes: string[];
  /** The text of its input, as far as it is known. */
  input?: string;
}

interface FoundCalls {
  calls: Call[];
  /** Reasons why some of the text couldn't be analysed. */
  unread: ReadonlySet<Unread>;
}

const MAX_TEXTS_IN_TEXTS = 12;

export function callsInText(text: string, place: ShellPlace, dialect: Dialect): FoundCalls {
  const unread = new Set<Unread>();
  const callsIn = (inner: string, folder: string | undefined, language: Dialect, depth: number) => {
    if (depth > MAX_TEXTS_IN_TEXTS) {
      unread.add("depth");
      return [];
    }
    const read = readShellText(inner, { ...place, folder }, language);
    if (read.unread) unread.add(read.unread);
    return read.commands.flatMap((command): Call[] =>
      callsOf(withoutAssignments(command.words), {
        command,
        inside: (text, other = language) => callsIn(text, command.folder, other, depth + 1),
      }),
    );
  };
  return { calls: callsIn(text, place.folder, dialect, 0), unread };
}

interface Context {
  command: SimpleCommand;
  inside(text: string, language?: Dialect): Call[];
}

function callsOf(words: readonly string[], context: Context): Call[] {
  const { command, inside } = context;
  const [program = "", ...args] = words;
  const { folder, reads, writes } = command;
  const input = inputOf(command);
  const call: Call = { name: nameOf(program), args, folder, reads, writes, input };
  const unseen = { ...call, name: "" };
  const { name } = call;

  if (program === "")
    return reads.length + writes.length > 0 ? [{ ...call, name: "redirect" }] : [];
  if (name === "git") {
    const ofGit = gitCall(call);
    return [ofGit, ...commandsOfGit(ofGit).flatMap((text) => inside(text))];
  }
  if (name === "docker" && args[0] === "compose")
    return callsOf(["docker-compose", ...args.slice(1)], context);
  if (name === "find")
    return [call, ...commandsOfFind(args).flatMap((one) => callsOf(one, context))];
  const starter = STARTERS.get(name);
  if (starter) {
    const started = withoutAssignments(startedBy(args, starter));
    const handed = starter.handsOverInput ? namesFrom(command.before) : [];
    const calls = started.length > 0 ? callsOf([...started, ...handed], context) : [];
    return starter.keepsName || calls.length === 0 ? [call, ...calls] : calls;
  }

  if (TEXT_RUNNERS.has(name)) {
    const text = name === "trap" ? args[0] : args.join(" ") || input;
    if (text === undefined) return command.before ? [unseen] : [call];
    return inside(text, name === "eval" || name === "trap" ? "sh" : "powershell");
  }
  if (SHELLS.has(name) || INTERPRETERS.has(name)) {
    const [script, text] = scriptOf(name, args);
    if (text !== undefined) return SHELLS.has(name) ? inside(text) : [call];
    if (script === PROCESS_OUTPUT || reads.includes(PROCESS_OUTPUT)) return [unseen];
    if (script !== undefined || reads.length > 0) return [call];
    // The program runs the text from its input.
    if (input === undefined) return command.before ? [unseen] : [call];
    return SHELLS.has(name) ? inside(input) : [call];
  }
  if (name === "source" || name === ".") return [args[0] === PROCESS_OUTPUT ? unseen : call];
  if (name === "powershell" || name === "pwsh" || name === "cmd") {
    const start = args.findIndex((arg) => /^(?:-c(?:o(?:m\w*)?)?|\/[ck])$/i.test(arg));
    if (start !== -1) return inside(args.slice(start + 1).join(" "), "powershell");
    return [args.some((arg) => /^-e(?:c|nc\w*)?$/i.test(arg)) ? unseen : call];
  }
  return [call];
}

function nameOf(program: string): string {
  const name = program.split(/[\\/]/).at(-1) ?? "";
  if (name.includes(UNKNOWN)) return "";
  const plain = name.toLowerCase().replace(/\.(?:exe|cmd|bat)$/, "");
  return ALIASES.get(plain) ?? plain;
}

/** Short names in PowerShell, and programs with several names. */
const ALIASES: ReadonlyMap<string, string> = new Map([
  ...["ri", "rd", "del", "erase"].map((name) => [name, "remove-item"] as const),
  ...["gc", "type"].map((name) => [name, "get-content"] as const),
  ...["sc", "ac", "clc", "ni"].map((name) => [name, "set-content"] as const),
  ...["cpi", "copy"].map((name) => [name, "copy-item"] as const),
  ...["mi", "move", "ren", "rni"].map((name) => [name, "move-item"] as const),
  ...["ext2", "ext3", "ext4", "xfs", "btrfs", "vfat", "ntfs"].map(
    (kind) => [`mkfs.${kind}`, "mkfs"] as const,
  ),
  ["iex", "invoke-expression"],
]);

/** Describes a command that only starts another one: what comes before the other command. */
interface Starter {
  /** Short options that take the next word as their value. */
  valued?: string;
  /** The number of its own arguments before the other command. */
  own?: number;
  /** The command gets further arguments from the input of this one. */
  handsOverInput?: boolean;
  /** Another command is started only after one of these words. */
  behind?: readonly string[];
  /** There are rules for this command itself too. */
  keepsName?: boolean;
}

const STARTERS: ReadonlyMap<string, Starter> = new Map<string, Starter>([
  ["sudo", { valued: "CDRTUghprtu" }],
  ["doas", { valued: "Cu" }],
  ["env", { valued: "Cu" }],
  ["nice", { valued: "n" }],
  ["ionice", { valued: "cn" }],
  ["time", { valued: "fo" }],
  ["timeout", { valued: "ks", own: 1 }],
  ["stdbuf", { valued: "eio" }],
  ["exec", { valued: "a" }],
  ["nohup", {}],
  ["setsid", {}],
  ["command", {}],
  ["builtin", {}],
  ["busybox", {}],
  ["watch", { valued: "n" }],
  ["xargs", { valued: "EILPadns", handsOverInput: true }],
  ["parallel", { valued: "Ij", handsOverInput: true }],
  ["flock", { valued: "wE", own: 1 }],
  ["strace", { valued: "abeEIoOpPsSuUX" }],
  ["npx", { valued: "pw", keepsName: true }],
  ["bunx", { keepsName: true }],
  ["npm", { valued: "w", behind: ["exec", "x"], keepsName: true }],
  ["pnpm", { valued: "CF", behind: ["exec", "dlx"], keepsName: true }],
  ["yarn", { behind: ["exec", "dlx", "run", "rimraf"], keepsName: true }],
  ["bundle", { behind: ["exec"], keepsName: true }],
  ["uv", { behind: ["run"] }],
  ["poetry", { valued: "C", behind: ["run"] }],
  ["docker", { valued: "ceHluw", behind: ["exec"], own: 1 }],
  ["docker-compose", { valued: "eflpuvw", behind: ["exec", "run"], own: 1 }],
  ["podman", { valued: "euw", behind: ["exec"], own: 1 }],
  ["kubectl", { valued: "cns", behind: ["exec"], own: 1 }],
]);

/** Long options of these commands that take the next word as their value. */
const LONG_VALUED = new Set(
  (
    "user group host prompt chdir chroot role type close-from command-timeout other-user signal " +
    "kill-after unset adjustment class classdata max-args max-procs max-chars delimiter arg-file " +
    "input output error format interval jobs package workspace filter dir with env env-file workdir " +
    "file project-name project-directory profile index context namespace container timeout " +
    "entrypoint label name publish volume"
  )
    .split(" ")
    .map((name) => `--${name}`),
);

function startedBy(args: readonly string[], starter: Starter): string[] {
  const { behind, own = 0 } = starter;
  let rest = withoutOptions(args, starter);
  if (behind) {
    const [word = "", ...more] = rest;
    if (!behind.includes(word)) return [];
    rest = word === "rimraf" ? rest : withoutOptions(more, starter);
  }
  // As in `kubectl exec pod -c main -- ls`.
  return withoutOptions(rest.slice(own), starter);
}

function withoutOptions(args: readonly string[], { valued = "" }: Starter): string[] {
  let at = 0;
  while (args[at]?.startsWith("-") && args[at] !== "--") {
    const option = args[at] ?? "";
    const takesNext = /^-[A-Za-z]*$/.test(option) && valued.includes(option.at(-1) ?? "-");
    at += takesNext || LONG_VALUED.has(option) ? 2 : 1;
  }
  return args.slice(args[at] === "--" ? at + 1 : at);
}

/**
 * The file names that a command passes to the next one through a pipe, as far as they are known.
 */
function namesFrom(before: SimpleCommand | undefined): string[] {
  const [program = "", ...args] = withoutAssignments(before?.words ?? []);
  const name = nameOf(program);
  if (name === "find") return namesSought(args);
  const names = ["echo", "printf", "ls"].includes(name)
    ? args.filter((arg) => !arg.startsWith("-"))
    : [];
  return names.length > 0 ? names : [UNKNOWN];
}

/** The names for which `find` searches, in the folders that it searches. Its results aren't known. */
function namesSought(args: readonly string[]): string[] {
  const names = args.filter(
    (_, at) => /^-i?name$/.test(args[at - 1] ?? "") && !/^(?:!|-not)$/.test(args[at - 2] ?? ""),
  );
  return foldersOfFind(args).flatMap((folder) =>
    (names.length > 0 ? names : [UNKNOWN]).map((name) => join(folder, name)),
  );
}

export function foldersOfFind(args: readonly string[]): string[] {
  const first = args.findIndex((arg) => /^[-!(]/.test(arg));
  const folders = first === -1 ? args : args.slice(0, first);
  return folders.length > 0 ? [...folders] : ["."];
}

/** These commands run their arguments as command text. */
const TEXT_RUNNERS = new Set(["eval", "trap", "invoke-expression"]);
const SHELLS = new Set(["sh", "bash", "zsh", "dash", "ksh", "ash", "fish", "su"]);
/** Scripts in these languages aren't analysed; it only matters whether there is one. */
export const INTERPRETERS = new Set(["python", "python3", "node", "perl", "ruby", "php"]);

/** The file of the script, or its text. */
function scriptOf(name: string, args: readonly string[]): [file?: string, text?: string] {
  const asText = SHELLS.has(name) ? /^-[A-Za-z]*c$/ : /^(?:-[A-Za-z]*[ceErpm]|--eval|--print)$/;
  for (let at = 0; at < args.length; at++) {
    const arg = args[at] ?? "";
    if (asText.test(arg))
      return [undefined, args.slice(at + 1).find((word) => !/^[-+]/.test(word))];
    if (arg === "-" || arg === "-s" || arg === "--") continue;
    if (/^(?:[-+][A-Za-z]*[oO]|--rcfile|--init-file)$/.test(arg)) at++;
    else if (!/^[-+]/.test(arg) && name !== "su") return [arg];
  }
  return [];
}

function inputOf({ input, before }: SimpleCommand): string | undefined {
  if (input !== undefined || !before) return input;
  const [program = "", ...args] = withoutAssignments(before.words);
  const text = printedBy({ name: nameOf(program), args, input: inputOf(before) });
  return text === UNKNOWN ? undefined : text;
}

/** What a program prints, as far as that is known. */
export function printedBy({ name, args, input }: Pick<Call, "name" | "args" | "input">) {
  if (name === "cat" && args.length === 0) return input;
  const start = args.findIndex((arg) => !/^-[neE]+$/.test(arg));
  const isPrinted = (name === "echo" || name === "printf") && start !== -1;
  return isPrinted ? args.slice(start).join(" ").replaceAll("\\n", "\n") : undefined;
}

function commandsOfFind(args: readonly string[]): string[][] {
  const commands: string[][] = [];
  let open: string[] | undefined;
  for (const arg of args) {
    if (open && (arg === ";" || arg === "+")) open = undefined;
    else if (open) open.push(...(arg === "{}" ? namesSought(args) : [arg]));
    else if (/^-(?:exec|ok)(?:dir)?$/.test(arg)) {
      open = [];
      commands.push(open);
    }
  }
  return commands;
}

/** Git accepts options before its subcommand. One of them can give any command a new name. */
function gitCall(call: Call): Call {
  let { folder } = call;
  let at = 0;
  for (; call.args[at]?.startsWith("-"); at++) {
    const option = call.args[at] ?? "";
    const value = call.args[at + 1] ?? "";
    if (option === "-c" && /^alias\./i.test(value)) return { ...call, name: "" };
    if (option === "-C") {
      folder = folder && !value.includes(UNKNOWN) ? resolve(folder, value) : undefined;
    }
    if (/^(?:-[cC]|--git-dir|--work-tree|--namespace|--config-env)$/.test(option)) at++;
  }
  const [command = "", ...args] = call.args.slice(at);
  return { ...call, name: command.includes(UNKNOWN) ? "" : `git ${command}`, args, folder };
}

/** Some of git's commands run others, for each submodule or commit. */
function commandsOfGit({ name, args }: Call): string[] {
  if (name === "git submodule" && args[0] === "foreach")
    return [withoutOptions(args.slice(1), {}).join(" ")];
  if (name === "git bisect" && args[0] === "run") return [args.slice(1).join(" ")];
  if (name !== "git rebase") return [];
  return args.flatMap((arg, at) =>
    /^(?:-x|--exec)$/.test(args[at - 1] ?? "") ? [arg] : (/^--exec=(.*)$/s.exec(arg)?.[1] ?? []),
  );
}
