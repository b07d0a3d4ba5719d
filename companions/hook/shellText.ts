import { resolve } from "node:path";

/**
 * Parses a shell command text into the simple commands that it would run, including those inside
 * substitutions, groups and loops. Data stays data: a commit message or here-document that mentions
 * a command is one word or one input.
 */

/**
 * Replaces the parts of a word that are known only when the command runs. A real word can't contain
 * this character.
 */
export const UNKNOWN = "\0";

/** These enclose and separate the possible values of a loop's variable inside a word. */
const CHOICE = { open: "\uE000", or: "\uE001", close: "\uE002" } as const;

/** Stands for a file that contains the output of commands, as in `<(…)`. */
export const PROCESS_OUTPUT = `/dev/fd/${UNKNOWN}`;

export type Dialect = "sh" | "powershell";

/** The state at the beginning of a command text. */
export interface ShellPlace {
  home: string;
  /** Undefined when a `cd` led to an unknown folder. */
  folder: string | undefined;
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

/**
 * Why a text couldn't be analysed completely: it is nested too deeply, or a quote is never closed.
 */
export type Unread = "depth" | "unclosed";

class UnreadError extends Error {
  constructor(readonly why: Unread) {
    super(why);
  }
}

interface ReadText {
  /** Also contains the commands found before the analysis failed. */
  commands: SimpleCommand[];
  unread?: Unread;
}

const MAX_DEPTH = 40;

export function readShellText(text: string, place: ShellPlace, dialect: Dialect): ReadText {
  const commands: SimpleCommand[] = [];
  const { home, folder } = place;
  try {
    const part = { text, dialect, commands, home, depth: 0 };
    readPart(part, "commands", { folder, variables: new Map() });
    return { commands };
  } catch (error) {
    if (!(error instanceof UnreadError)) throw error;
    return { commands, unread: error.why };
  }
}

interface Part {
  text: string;
  dialect: Dialect;
  /** All commands found so far. */
  commands: SimpleCommand[];
  home: string;
  depth: number;
}

/** What `cd` and assignments change for the following commands. */
interface Scope {
  folder: string | undefined;
  variables: Map<string, string>;
}

interface HereDocument {
  end: string;
  /** `<<-`: leading tabs are ignored. */
  indented: boolean;
  /** The end mark is quoted, so nothing in the text is expanded. */
  literal: boolean;
  command: SimpleCommand;
}

/** Words that may precede a command without being its program. */
const KEYWORDS = new Set(
  "if then elif else fi while until do done { } ! time coproc esac".split(" "),
);

/**
 * Parses a text as commands, or as the content of double quotes. For the latter, it returns the
 * text with known values filled in.
 */
function readPart(part: Part, as: "commands" | "quoted", scope: Scope): string {
  const { text, dialect, commands, depth } = part;
  if (depth > MAX_DEPTH) throw new UnreadError("depth");
  const escapeMark = dialect === "sh" ? "\\" : "`";
  const documents: HereDocument[] = [];
  let nesting = depth;
  let at = 0;

  const startsWith = (token: string) => text.startsWith(token, at);
  const skip = (pattern: RegExp): string => {
    pattern.lastIndex = at;
    const found = pattern.exec(text)?.[0] ?? "";
    at += found.length;
    return found;
  };
  const until = (closing: string): string => {
    const end = text.indexOf(closing, at);
    if (end === -1) throw new UnreadError("unclosed");
    const found = text.slice(at, end);
    at = end + closing.length;
    return found;
  };

  /** Reads until the bracket that closes the group, or the end of the text. */
  function readCommands(inner: Scope, close?: ")" | "}"): void {
    if (++nesting > MAX_DEPTH) throw new UnreadError("depth");
    let command = newCommand(inner);
    let openCases = 0;
    /** PowerShell's `&`, which can start a program named by a variable. */
    let isStarted = false;

    const finish = (pipes = false) => {
      const done = command;
      if (dialect === "powershell" && !isStarted) dropExpression(done);
      isStarted = false;
      if ([done.words, done.reads, done.writes].some((list) => list.length > 0))
        commands.push(...forEachChoice(done));
      takeEffect(done, inner, part.home);
      command = newCommand(inner, pipes ? done : undefined);
    };

    for (;;) {
      skip(BLANKS[dialect]);
      if (at >= text.length) {
        if (close) throw new UnreadError("unclosed");
        finish();
        break;
      }
      const next = text.charAt(at);
      const inTest = command.words[0] === "[[" && command.words.at(-1) !== "]]";
      if (next === close && openCases === 0) {
        at++;
        finish();
        break;
      }
      if (next === "\n") {
        at++;
        readDocuments(inner);
        finish();
      } else if (next === "#") {
        skip(/[^\n]*/y);
      } else if (inTest && "()|&<>".includes(next)) {
        at++;
      } else if (startsWith("((") && command.words.length === 0) {
        at += 2;
        readArithmetic(inner);
      } else if (next === "(" || (next === "{" && dialect === "powershell")) {
        at++;
        readCommands({ ...inner, variables: new Map(inner.variables) }, next === "(" ? ")" : "}");
        // The name of a function. Its body begins a new command.
        if (dialect === "sh") command = newCommand(inner);
      } else if (next === ")" || (next === "}" && dialect === "powershell")) {
        // The pattern of a `case`.
        at++;
        command = newCommand(inner);
      } else if (startsWith("&>")) {
        at++;
      } else if (/[;&|]/.test(next)) {
        const operator = skip(/\|&|\|\||&&|;;?&?|[&|]/y);
        if (operator === "&" && dialect === "powershell") isStarted = true;
        else finish(operator === "|" || operator === "|&");
      } else if (next === "<" || next === ">") {
        readRedirection(command, inner);
      } else {
        const start = at;
        const words = readWord(inner);
        const written = text.slice(start, at);
        if (/^\d$/.test(written) && /[<>]/.test(text.charAt(at))) continue;
        if (command.words.length === 0 && KEYWORDS.has(written)) {
          if (written === "esac") openCases--;
          continue;
        }
        if (command.words.length === 0 && written === "case") openCases++;
        if (command.words[0] === "function" && written === "{") {
          command = newCommand(inner);
          continue;
        }
        command.words.push(...words);
      }
    }
    nesting--;
  }

  /** `<(…)` stands for a file with the output of the commands. */
  function readProcess(inner: Scope): string | undefined {
    if (skip(/[<>]\(/y) === "") return undefined;
    readCommands({ ...inner }, ")");
    return PROCESS_OUTPUT;
  }

  function readRedirection(command: SimpleCommand, inner: Scope): void {
    const output = readProcess(inner);
    if (output !== undefined) {
      command.words.push(output);
      return;
    }
    const operator = skip(/<<<|<<-?|<>|<&|>>|>&|>\||[<>]/y);
    skip(BLANKS[dialect]);
    const start = at;
    const target = readProcess(inner) ?? readWord(inner).join(" ");
    if (operator.startsWith("<<") && operator !== "<<<") {
      const mark = text.slice(start, at);
      documents.push({
        end: target,
        indented: operator === "<<-",
        literal: /["'\\]/.test(mark),
        command,
      });
    } else if (operator === "<<<") command.input = target;
    else if (operator.endsWith("&") && /^(?:\d+-?|-)$/.test(target)) return;
    else if (operator.startsWith("<")) command.reads.push(target);
    else command.writes.push(target);
  }

  /** The texts of here-documents begin on the line after the command. */
  function readDocuments(inner: Scope): void {
    for (const { end, indented, literal, command } of documents.splice(0)) {
      const lines: string[] = [];
      while (at < text.length) {
        const line = skip(/[^\n]*/y);
        at++;
        if ((indented ? line.replace(/^\t+/, "") : line) === end) break;
        lines.push(line);
      }
      const body = lines.join("\n");
      command.input = literal ? body : nested(body, "quoted", inner);
    }
  }

  /** Reads one word, or several if an unquoted variable contains blanks. */
  function readWord(inner: Scope): string[] {
    const words: string[] = [];
    let word = text[at] === "~" ? readHome() : "";
    while (at < text.length) {
      const next = text.charAt(at);
      if (/[\s;&|<>()]/.test(next)) {
        // A list of values, as in `names=(a b)`.
        if (next !== "(" || !word.endsWith("=")) break;
        at++;
        readValues(inner);
        word += UNKNOWN;
      } else if (dialect === "powershell" && /[{}]/.test(next)) break;
      else if (next === escapeMark) {
        word += text.charAt(at + 1) === "\n" ? "" : text.charAt(at + 1);
        at += 2;
      } else if (next === "'") {
        at++;
        word += until("'");
      } else if (next === '"') {
        at++;
        word += readQuoted(inner, '"');
      } else if (next === "$" || (next === "`" && dialect === "sh")) {
        const [first = "", ...more] = readExpansion(inner).split(/\s+/);
        word += first;
        for (const value of more) {
          words.push(word);
          word = value;
        }
      } else {
        word += skip(/[^\s;&|<>()\\'"$`{}]+|[{}\\`]/y);
      }
    }
    return [...words, word];
  }

  function readValues(inner: Scope): void {
    for (;;) {
      skip(/(?:\s|#[^\n]*)*/y);
      if (at >= text.length) throw new UnreadError("unclosed");
      const start = at;
      readWord(inner);
      if (at === start && text[at++] === ")") return;
    }
  }

  function readHome(): string {
    const written = skip(/~[\w.-]*/y);
    return written === "~" ? part.home : UNKNOWN;
  }

  /** Reads until the closing mark, or until the end of the text if none is given. */
  function readQuoted(inner: Scope, close?: '"' | "}"): string {
    let value = "";
    for (;;) {
      if (at >= text.length) {
        if (close) throw new UnreadError("unclosed");
        return value;
      }
      const next = text.charAt(at);
      if (next === close) {
        at++;
        return value;
      }
      if (next === escapeMark) {
        const escaped = text.charAt(at + 1);
        const isEscape = dialect === "powershell" || /[$`"\\\n]/.test(escaped);
        value += isEscape ? (escaped === "\n" ? "" : escaped) : next + escaped;
        at += 2;
      } else if (next === "$" || (next === "`" && dialect === "sh")) {
        value += readExpansion(inner);
      } else if (close === "}" && next === '"') {
        at++;
        value += readQuoted(inner, '"');
      } else {
        at++;
        value += next + skip(/[^$`"\\}]*/y);
      }
    }
  }

  function readExpansion(inner: Scope): string {
    if (startsWith("`")) {
      at++;
      const written = skip(/(?:[^`\\]|\\.)*/sy);
      until("`");
      nested(written.replace(/\\([$`\\])/g, "$1"), "commands", { ...inner });
      return UNKNOWN;
    }
    at++;
    if (startsWith("'") && dialect === "sh") {
      at++;
      const written = skip(/(?:[^'\\]|\\.)*/sy);
      until("'");
      return withoutAnsiEscapes(written);
    }
    if (startsWith("((")) {
      at += 2;
      readArithmetic(inner);
      return UNKNOWN;
    }
    if (startsWith("(")) {
      at++;
      readCommands({ ...inner, variables: new Map(inner.variables) }, ")");
      return UNKNOWN;
    }
    if (startsWith("{")) {
      at++;
      const start = at;
      readQuoted(inner, "}");
      return variable(text.slice(start, at - 1), inner);
    }
    const name = skip(/[A-Za-z_]\w*(?::\w+)?|[\d@*#?$!-]/y);
    return name === "" ? "$" : variable(name, inner);
  }

  function variable(name: string, { folder, variables }: Scope): string {
    const known = variables.get(name);
    if (known !== undefined) return known;
    if (/^(?:HOME|env:HOME|env:USERPROFILE)$/i.test(name)) return part.home;
    return name === "PWD" ? (folder ?? UNKNOWN) : UNKNOWN;
  }

  /** The result of the calculation doesn't matter, but it may contain a command. */
  function readArithmetic(inner: Scope): void {
    for (let open = 2; open > 0; ) {
      if (at >= text.length) throw new UnreadError("unclosed");
      const next = text.charAt(at);
      if (next === "$" || next === "`") readExpansion(inner);
      else {
        at++;
        if (next === "(") open++;
        if (next === ")") open--;
      }
    }
  }

  const nested = (inside: string, kind: "commands" | "quoted", inner: Scope) =>
    readPart({ ...part, text: inside, depth: nesting + 1 }, kind, inner);

  if (as === "quoted") return readQuoted(scope);
  readCommands(scope);
  return "";
}

/** An escape character at the end of a line continues it on the next one. */
const BLANKS = { sh: /(?:[ \t\r]|\\\n)*/y, powershell: /(?:[ \t\r]|`\n)*/y };

function newCommand({ folder }: Scope, before?: SimpleCommand): SimpleCommand {
  return { words: [], reads: [], writes: [], folder, ...(before && { before }) };
}

/** Turns a command in a loop into one for each value of the loop's variable. */
function forEachChoice(command: SimpleCommand): SimpleCommand[] {
  const { words, reads, writes } = command;
  const choices = [...words, ...reads, ...writes].flatMap((word) => word.match(CHOICES) ?? []);
  if (choices.length === 0) return [command];
  const most = Math.max(...choices.map((choice) => choice.split(CHOICE.or).length));
  return Array.from({ length: most }, (_, turn) => {
    const chosen = (list: readonly string[]) =>
      list.map((word) =>
        word.replace(CHOICES, (choice) => {
          const values = choice.slice(1, -1).split(CHOICE.or);
          return values[turn % values.length] ?? "";
        }),
      );
    return { ...command, words: chosen(words), reads: chosen(reads), writes: chosen(writes) };
  });
}

const CHOICES = new RegExp(`${CHOICE.open}[^${CHOICE.close}]*${CHOICE.close}`, "g");
const MAX_CHOICES = 50;

function choiceOf(values: readonly string[]): string {
  // Values that contain blanks or further choices can't be resolved in advance.
  const plain = values.map((value) => (/[\s\uE000-\uE002]/.test(value) ? UNKNOWN : value));
  const known = [...new Set(plain)].slice(0, MAX_CHOICES);
  return known.length > 1 ? CHOICE.open + known.join(CHOICE.or) + CHOICE.close : (known[0] ?? "");
}

const ASSIGNMENT = /^([A-Za-z_]\w*)\+?=(.*)$/s;

/** The program and its arguments, without preceding assignments. */
export function withoutAssignments(words: readonly string[]): string[] {
  const program = words.findIndex((word) => !ASSIGNMENT.test(word));
  return program === -1 ? [] : words.slice(program);
}

function takeEffect({ words }: SimpleCommand, scope: Scope, home: string): void {
  const [program = "", ...args] = words;
  const assigned = ["export", "declare", "local", "readonly"].includes(program) ? args : words;
  if (withoutAssignments(assigned).length === 0) {
    for (const word of assigned) {
      const [, name = "", value = ""] = ASSIGNMENT.exec(word) ?? [];
      scope.variables.set(name, value);
    }
  }
  if (program === "for" && args[1] === "in")
    scope.variables.set(args[0] ?? "", choiceOf(args.slice(2)));
  if (/^(?:cd|pushd|chdir|set-location|sl)$/i.test(program)) {
    const folder = args.find((arg) => !/^-[A-Za-z]*$/.test(arg)) ?? home;
    const isKnown =
      !folder.includes(UNKNOWN) && !folder.includes(CHOICE.open) && !args.includes("-");
    scope.folder = isKnown && scope.folder ? resolve(scope.folder, folder) : undefined;
  }
}

/** In PowerShell, a variable at the beginning is a value and starts nothing. */
function dropExpression({ words }: SimpleCommand): void {
  if (!words[0]?.startsWith(UNKNOWN)) return;
  words.splice(0, words[1] === "=" ? 2 : words.length);
}

const ANSI_ESCAPES: Readonly<Record<string, string>> = { n: "\n", t: "\t", r: "\r", e: "\x1b" };

/** Decodes `$'…'`, in which a program's name could be hidden. */
function withoutAnsiEscapes(written: string): string {
  return written.replace(
    /\\(?:x([\da-f]{1,2})|u([\da-f]{1,4})|([0-7]{1,3})|(.))/gis,
    (_, hex?: string, unicode?: string, octal?: string, other = "") => {
      const code = hex ?? unicode;
      if (code !== undefined) return String.fromCharCode(Number.parseInt(code, 16));
      if (octal !== undefined) return String.fromCharCode(Number.parseInt(octal, 8));
      return ANSI_ESCAPES[other] ?? other;
    },
  );
}
