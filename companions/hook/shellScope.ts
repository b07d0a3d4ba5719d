import { resolve } from "node:path";

/** What a command changes for those that follow it: the folder, and the values of variables. */

/**
 * Replaces the parts of a word that are known only when the command runs. A real word can't contain
 * this character.
 */
export const UNKNOWN = "\0";

/** The state at the beginning of a command text. */
export interface ShellPlace {
  home: string;
  /** Undefined when a `cd` led to an unknown folder. */
  folder: string | undefined;
}

export interface Scope extends ShellPlace {
  variables: Map<string, string>;
}

export interface SimpleCommand {
  /** The program and its arguments, without quotes and escapes. */
  words: string[];
  /** Files of redirections. */
  reads: string[];
  writes: string[];
  folder: string | undefined;
  /** The text of its input, from a here-document or here-string. */
  input?: string;
  /** The command whose output it reads. */
  before?: SimpleCommand;
}

export function newCommand({ folder }: Scope, before?: SimpleCommand): SimpleCommand {
  return { words: [], reads: [], writes: [], folder, ...(before && { before }) };
}

/** The scope of commands that change nothing for those after them. */
export function subshellOf(scope: Scope): Scope {
  return { ...scope, variables: new Map(scope.variables) };
}

export function variableValue(name: string, { home, folder, variables }: Scope): string {
  const known = variables.get(name);
  if (known !== undefined) return known;
  if (/^(?:HOME|env:HOME|env:USERPROFILE)$/i.test(name)) return home;
  return name === "PWD" ? (folder ?? UNKNOWN) : UNKNOWN;
}

export const ASSIGNMENT = /^([A-Za-z_]\w*)\+?=(.*)$/s;

/** The program and its arguments, without preceding assignments. */
export function withoutAssignments(words: readonly string[]): string[] {
  const program = words.findIndex((word) => !ASSIGNMENT.test(word));
  return program === -1 ? [] : words.slice(program);
}

/** Longer values aren't kept, since variables made of others can double in length each time. */
const VALUE_MAX_LENGTH = 8000;

export function takeEffect({ words }: SimpleCommand, scope: Scope): void {
  const [program = "", ...args] = words;
  const assigned = ["export", "declare", "local", "readonly"].includes(program) ? args : words;
  if (withoutAssignments(assigned).length === 0) {
    for (const word of assigned) {
      const [, name = "", value = ""] = ASSIGNMENT.exec(word) ?? [];
      scope.variables.set(name, value.length > VALUE_MAX_LENGTH ? UNKNOWN : value);
    }
  }
  if (program === "for" && args[1] === "in")
    scope.variables.set(args[0] ?? "", choiceOf(args.slice(2)));
  if (/^(?:cd|pushd|chdir|set-location|sl)$/i.test(program)) {
    const folder = args.find((arg) => !/^-[A-Za-z]*$/.test(arg)) ?? scope.home;
    const isKnown =
      !folder.includes(UNKNOWN) && !folder.includes(CHOICE.open) && !args.includes("-");
    scope.folder = isKnown && scope.folder ? resolve(scope.folder, folder) : undefined;
  }
}

// Loops

/**
 * These enclose and separate the possible values of a loop's variable inside a word. A blank in a
 * value parts words only where the variable isn't quoted.
 */
const CHOICE = {
  open: "\uE000",
  or: "\uE001",
  close: "\uE002",
  blank: "\uE003",
  gap: "\uE004",
} as const;
const CHOICES = new RegExp(`${CHOICE.open}[^${CHOICE.close}]*${CHOICE.close}`, "g");
const MAX_CHOICES = 50;

function choiceOf(values: readonly string[]): string {
  // Values that contain several lines or further choices can't be resolved in advance.
  const plain = values.map((value) => (/[\t\r\n\uE000-\uE004]/.test(value) ? UNKNOWN : value));
  const known = [...new Set(plain)].slice(0, MAX_CHOICES);
  if (known.length < 2) return known[0] ?? "";
  return CHOICE.open + known.join(CHOICE.or).replaceAll(" ", CHOICE.blank) + CHOICE.close;
}

/** The value of a variable that isn't quoted. */
export function unquoted(value: string): string {
  return value.replaceAll(CHOICE.blank, CHOICE.gap);
}

/** Turns a command in a loop into one for each value of the loop's variable. */
export function forEachChoice(command: SimpleCommand): SimpleCommand[] {
  const choices = choicesIn(command);
  if (choices.length === 0) return [command];
  const most = Math.max(...choices.map((choice) => choice.split(CHOICE.or).length));
  return Array.from({ length: most }, (_, turn) => inTurn(command, turn));
}

/** Those in all that is known of a command, and of the commands whose output it reads. */
function choicesIn(command: SimpleCommand): string[] {
  const found: string[] = [];
  for (let each: SimpleCommand | undefined = command; each; each = each.before) {
    const { words, reads, writes, input = "" } = each;
    for (const text of [...words, ...reads, ...writes, input])
      found.push(...(text.match(CHOICES) ?? []));
  }
  return found;
}

/** The command as it is in one turn of its loop. */
function inTurn(command: SimpleCommand, turn: number): SimpleCommand {
  const { words, reads, writes, input, before } = command;
  const chosen = (text: string) =>
    text.replace(CHOICES, (choice) => {
      const values = choice.slice(1, -1).split(CHOICE.or);
      return (values[turn % values.length] ?? "").replaceAll(CHOICE.blank, " ");
    });
  const parted = (list: readonly string[]) =>
    list.flatMap((word) => chosen(word).split(CHOICE.gap));
  return {
    ...command,
    words: parted(words),
    reads: parted(reads),
    writes: parted(writes),
    ...(input !== undefined && { input: chosen(input).replaceAll(CHOICE.gap, " ") }),
    ...(before && { before: inTurn(before, turn) }),
  };
}
