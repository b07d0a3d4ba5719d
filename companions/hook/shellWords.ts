import {
  ASSIGNMENT,
  type Scope,
  type SimpleCommand,
  subshellOf,
  UNKNOWN,
  unquoted,
  variableValue,
} from "./shellScope.js";

/** Reads the words of a command text: quotes, escapes, variables and substitutions. */

export type Dialect = "sh" | "powershell";

/**
 * Why a text couldn't be analysed completely: it is nested too deeply, or a quote is never closed.
 */
export type Unread = "depth" | "unclosed";

export class UnreadError extends Error {
  constructor(readonly why: Unread) {
    super(why);
  }
}

/**
 * The letters that part words, beside line ends. In `sh` every other blank belongs to the word, for
 * example U+202F, which macOS writes into the names of screenshots.
 */
const BLANK = {
  sh: " \\t\\r",
  powershell: " \\t\\r\\f\\v\\x85\\xa0\\u1680\\u2000-\\u200a\\u2028\\u2029\\u202f\\u205f\\u3000",
} as const;

const SYNTAX = { sh: syntaxOf("sh", "\\"), powershell: syntaxOf("powershell", "`") } as const;

function syntaxOf(dialect: Dialect, escapeMark: "\\" | "`") {
  const blank = BLANK[dialect];
  return {
    escapeMark,
    /** An escape character at the end of a line continues it on the next one. */
    blanks: new RegExp(`(?:[${blank}]|\\${escapeMark}\\n)*`, "y"),
    /** Parts the value of a variable that isn't quoted. */
    gap: new RegExp(`[${blank}\\n]+`),
    endOfWord: new RegExp(`[${blank}\\n;&|<>()${dialect === "powershell" ? "{}" : ""}]`),
    /** A piece of a word in which no letter has a meaning of its own. */
    plain: new RegExp(`[^${blank}\\n;&|<>()\\\\'"$\`{}]+|[{}\\\\\`]`, "y"),
  };
}

interface HereDocument {
  end: string;
  /** `<<-`: leading tabs are ignored. */
  indented: boolean;
  /** The end mark is quoted, so nothing in the text is expanded. */
  literal: boolean;
  command: SimpleCommand;
}

type ReadCommands = (reader: ShellReader, scope: Scope, close?: ")" | "}") => void;

const MAX_DEPTH = 40;

/** A command text, and how far it has been read. */
export class ShellReader {
  at = 0;
  /** Here-documents whose text begins on the next line. */
  readonly documents: HereDocument[] = [];
  readonly syntax: (typeof SYNTAX)[Dialect];
  private depth = 0;

  constructor(
    readonly text: string,
    readonly dialect: Dialect,
    /** All commands found so far, also in the texts around this one. */
    readonly commands: SimpleCommand[],
    /** For substitutions. Words contain commands, as commands contain words. */
    readonly readCommands: ReadCommands,
  ) {
    this.syntax = SYNTAX[dialect];
  }

  get next(): string {
    return this.text.charAt(this.at);
  }

  get isAtEnd(): boolean {
    return this.at >= this.text.length;
  }

  /** Passes a mark if it comes next. */
  accepts(mark: string): boolean {
    const isNext = this.text.startsWith(mark, this.at);
    if (isNext) this.at += mark.length;
    return isNext;
  }

  /** Passes what the pattern matches here, and returns it. */
  skip(pattern: RegExp): string {
    pattern.lastIndex = this.at;
    const found = pattern.exec(this.text)?.[0] ?? "";
    this.at += found.length;
    return found;
  }

  skipBlanks(): void {
    this.skip(this.syntax.blanks);
  }

  until(closing: string): string {
    const end = this.text.indexOf(closing, this.at);
    if (end === -1) throw new UnreadError("unclosed");
    const found = this.text.slice(this.at, end);
    this.at = end + closing.length;
    return found;
  }

  /** For a text inside this one. */
  inside(text: string): ShellReader {
    const reader = new ShellReader(text, this.dialect, this.commands, this.readCommands);
    reader.depth = this.depth;
    reader.enter();
    return reader;
  }

  enter(): void {
    if (++this.depth > MAX_DEPTH) throw new UnreadError("depth");
  }

  leave(): void {
    this.depth--;
  }
}

/** Reads one word, or several if an unquoted variable contains blanks. */
export function readWord(reader: ShellReader, scope: Scope): string[] {
  const { dialect, syntax } = reader;
  const words: string[] = [];
  // The home folder can also begin a variable's value, as in `DIR=~/x`.
  let word = reader.skip(/[A-Za-z_]\w*=(?=~)/y);
  if (reader.next === "~") word += readHome(reader, scope);
  while (!reader.isAtEnd) {
    const { next } = reader;
    if (next === "(" && word.endsWith("=")) {
      readValues(reader, scope);
      word += UNKNOWN;
    } else if (syntax.endOfWord.test(next)) break;
    else if (next === syntax.escapeMark) {
      word += readEscape(reader);
    } else if (reader.accepts("'")) {
      word += reader.until("'");
    } else if (reader.accepts('"')) {
      word += readQuoted(reader, scope, '"');
    } else if (next === "$" || (next === "`" && dialect === "sh")) {
      const value = readExpansion(reader, scope);
      const isAssigned = words.length === 0 && ASSIGNMENT.test(word);
      const [first = "", ...more] = isAssigned ? [value] : unquoted(value).split(syntax.gap);
      word += first;
      for (const value of more) {
        words.push(word);
        word = value;
      }
    } else {
      word += reader.skip(syntax.plain);
    }
  }
  return [...words, word];
}

function readHome(reader: ShellReader, { home }: Scope): string {
  return reader.skip(/~[\w.-]*/y) === "~" ? home : UNKNOWN;
}

/** The escaped letter. An escaped line end continues the line. */
function readEscape(reader: ShellReader): string {
  const escaped = reader.text.charAt(reader.at + 1);
  reader.at += 2;
  return escaped === "\n" ? "" : escaped;
}

/** A list of values, as in `names=(a b)`. */
function readValues(reader: ShellReader, scope: Scope): void {
  reader.at++;
  for (;;) {
    reader.skip(/(?:\s|#[^\n]*)*/y);
    if (reader.isAtEnd) throw new UnreadError("unclosed");
    const start = reader.at;
    readWord(reader, scope);
    if (reader.at === start && reader.text[reader.at++] === ")") return;
  }
}

/**
 * Reads until the closing mark, or until the end of the text if none is given. Returns the text
 * with known values filled in.
 */
export function readQuoted(reader: ShellReader, scope: Scope, close?: '"' | "}"): string {
  const { dialect, syntax } = reader;
  let value = "";
  for (;;) {
    if (reader.isAtEnd) {
      if (close) throw new UnreadError("unclosed");
      return value;
    }
    const { next } = reader;
    if (next === close) {
      reader.at++;
      return value;
    }
    if (next === syntax.escapeMark) {
      const isEscape =
        dialect === "powershell" || /[$`"\\\n]/.test(reader.text.charAt(reader.at + 1));
      value += (isEscape ? "" : next) + readEscape(reader);
    } else if (next === "$" || (next === "`" && dialect === "sh")) {
      value += readExpansion(reader, scope);
    } else if (close === "}" && reader.accepts('"')) {
      value += readQuoted(reader, scope, '"');
    } else {
      reader.at++;
      value += next + reader.skip(/[^$`"\\}]*/y);
    }
  }
}

/** What follows a `$`, or a command in back quotes. */
function readExpansion(reader: ShellReader, scope: Scope): string {
  if (reader.accepts("`")) {
    const written = reader.skip(/(?:[^`\\]|\\.)*/sy);
    reader.until("`");
    const inside = reader.inside(written.replace(/\\([$`\\])/g, "$1"));
    inside.readCommands(inside, subshellOf(scope));
    return UNKNOWN;
  }
  reader.at++;
  if (reader.dialect === "sh" && reader.accepts("'")) {
    const written = reader.skip(/(?:[^'\\]|\\.)*/sy);
    reader.until("'");
    return withoutAnsiEscapes(written);
  }
  if (reader.accepts("((")) {
    readArithmetic(reader, scope);
    return UNKNOWN;
  }
  if (reader.accepts("(")) {
    reader.readCommands(reader, subshellOf(scope), ")");
    return UNKNOWN;
  }
  if (reader.accepts("{")) {
    const start = reader.at;
    readQuoted(reader, scope, "}");
    return variableValue(reader.text.slice(start, reader.at - 1), scope);
  }
  const name = reader.skip(/[A-Za-z_]\w*(?::\w+)?|[\d@*#?$!-]/y);
  return name === "" ? "$" : variableValue(name, scope);
}

/** The result of the calculation doesn't matter, but it may contain a command. */
export function readArithmetic(reader: ShellReader, scope: Scope): void {
  for (let open = 2; open > 0; ) {
    if (reader.isAtEnd) throw new UnreadError("unclosed");
    const { next } = reader;
    if (next === "$" || next === "`") readExpansion(reader, scope);
    else {
      reader.at++;
      if (next === "(") open++;
      if (next === ")") open--;
    }
  }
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
