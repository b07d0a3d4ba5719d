import {
  forEachChoice,
  newCommand,
  type Scope,
  type ShellPlace,
  type SimpleCommand,
  subshellOf,
  takeEffect,
  UNKNOWN,
} from "./shellScope.js";
import {
  type Dialect,
  readArithmetic,
  readQuoted,
  readWord,
  ShellReader,
  type Unread,
  UnreadError,
} from "./shellWords.js";

/**
 * Parses a shell command text into the simple commands that it would run, including those inside
 * substitutions, groups and loops. Data stays data: a commit message or here-document that mentions
 * a command is one word or one input.
 */

/** Stands for a file that contains the output of commands, as in `<(…)`. */
export const PROCESS_OUTPUT = `/dev/fd/${UNKNOWN}`;

interface ReadText {
  /** Also contains the commands found before the analysis failed. */
  commands: SimpleCommand[];
  unread?: Unread;
}

export function readShellText(text: string, place: ShellPlace, dialect: Dialect): ReadText {
  const commands: SimpleCommand[] = [];
  const reader = new ShellReader(text, dialect, commands, readCommands);
  try {
    readCommands(reader, { ...place, variables: new Map() });
    return { commands };
  } catch (error) {
    if (!(error instanceof UnreadError)) throw error;
    return { commands, unread: error.why };
  }
}

/** Commands between brackets, or those of a whole text. */
interface Group {
  scope: Scope;
  /** The command that is being read. */
  command: SimpleCommand;
  /** How many `case` blocks are open. A bracket in them ends a pattern. */
  openCases: number;
  /** After PowerShell's `&`, which can start a program named by a variable. */
  isStarted: boolean;
}

/** Reads until the bracket that closes the group, or the end of the text. */
function readCommands(reader: ShellReader, scope: Scope, close?: ")" | "}"): void {
  reader.enter();
  const group = { scope, command: newCommand(scope), openCases: 0, isStarted: false };
  for (;;) {
    reader.skipBlanks();
    if (reader.isAtEnd && close) throw new UnreadError("unclosed");
    if (reader.isAtEnd || (group.openCases === 0 && close && reader.accepts(close))) break;
    const start = reader.at;
    readNext(reader, group);
    if (reader.at === start)
      throw new Error(`nothing can be read at ${JSON.stringify(reader.next)}`);
  }
  finish(reader, group);
  reader.leave();
}

function readNext(reader: ShellReader, group: Group): void {
  const { scope, command } = group;
  const { next } = reader;
  const isFirst = command.words.length === 0;
  const isTest = command.words[0] === "[[" && command.words.at(-1) !== "]]";
  const hasBlocks = reader.dialect === "powershell";

  if (reader.accepts("\n")) {
    readDocuments(reader, scope);
    finish(reader, group);
  } else if (next === "#") {
    reader.skip(/[^\n]*/y);
  } else if (isTest && "()|&<>".includes(next)) {
    reader.at++;
  } else if (isFirst && reader.accepts("((")) {
    readArithmetic(reader, scope);
  } else if (reader.accepts("(")) {
    readGroup(reader, group, ")");
  } else if (hasBlocks && reader.accepts("{")) {
    readGroup(reader, group, "}");
  } else if (reader.accepts(")") || (hasBlocks && reader.accepts("}"))) {
    // The pattern of a `case`.
    group.command = newCommand(scope);
  } else if (/^(?:[<>]|&>)/.test(reader.text.slice(reader.at, reader.at + 2))) {
    readRedirection(reader, group);
  } else if (/[;&|]/.test(next)) {
    readOperator(reader, group);
  } else {
    readArgument(reader, group);
  }
}

/** Ends a command. The next one reads its output if it `pipes`. */
function finish(reader: ShellReader, group: Group, pipes = false): void {
  const { scope, command: done } = group;
  if (reader.dialect === "powershell" && !group.isStarted) dropExpression(done);
  group.isStarted = false;
  if ([done.words, done.reads, done.writes].some((list) => list.length > 0))
    reader.commands.push(...forEachChoice(done));
  takeEffect(done, scope);
  group.command = newCommand(scope, pipes ? done : undefined);
}

/** In PowerShell, a variable at the beginning is a value and starts nothing. */
function dropExpression({ words }: SimpleCommand): void {
  if (!words[0]?.startsWith(UNKNOWN)) return;
  words.splice(0, words[1] === "=" ? 2 : words.length);
}

function readGroup(reader: ShellReader, group: Group, close: ")" | "}"): void {
  readCommands(reader, subshellOf(group.scope), close);
  // What stood before the brackets is the name of a function. Its body begins a new command.
  if (reader.dialect === "sh") group.command = newCommand(group.scope);
}

function readOperator(reader: ShellReader, group: Group): void {
  const operator = reader.skip(/\|&|\|\||&&|;;?&?|[&|]/y);
  if (operator === "&" && reader.dialect === "powershell") group.isStarted = true;
  else finish(reader, group, operator === "|" || operator === "|&");
}

/** Words that may precede a command without being its program. */
const KEYWORDS = new Set(
  "if then elif else fi while until do done { } ! time coproc esac".split(" "),
);

function readArgument(reader: ShellReader, group: Group): void {
  const { command, scope } = group;
  const start = reader.at;
  const words = readWord(reader, scope);
  const written = reader.text.slice(start, reader.at);
  const isFirst = command.words.length === 0;
  // The number of a redirected file, as in `2>`.
  if (/^\d$/.test(written) && /[<>]/.test(reader.next)) return;
  if (isFirst && written === "case") group.openCases++;
  if (isFirst && written === "esac") group.openCases--;
  if (isFirst && KEYWORDS.has(written)) return;
  if (command.words[0] === "function" && written === "{") group.command = newCommand(scope);
  else command.words.push(...words);
}

// Redirections

function readRedirection(reader: ShellReader, { scope, command }: Group): void {
  // `&>` also redirects errors, which doesn't matter here.
  reader.accepts("&");
  const output = readProcess(reader, scope);
  if (output !== undefined) {
    command.words.push(output);
    return;
  }
  const operator = reader.skip(/<<<|<<-?|<>|<&|>>|>&|>\||[<>]/y);
  reader.skipBlanks();
  const start = reader.at;
  const target = readProcess(reader, scope) ?? readWord(reader, scope).join(" ");
  if (operator === "<<<") command.input = target;
  else if (operator.startsWith("<<")) {
    const literal = /["'\\]/.test(reader.text.slice(start, reader.at));
    reader.documents.push({ end: target, indented: operator === "<<-", literal, command });
  } else if (operator.endsWith("&") && /^(?:\d+-?|-)$/.test(target)) return;
  else if (operator.startsWith("<")) command.reads.push(target);
  else command.writes.push(target);
}

/** `<(…)` stands for a file with the output of the commands. */
function readProcess(reader: ShellReader, scope: Scope): string | undefined {
  if (reader.skip(/[<>]\(/y) === "") return undefined;
  readCommands(reader, subshellOf(scope), ")");
  return PROCESS_OUTPUT;
}

/** The texts of here-documents begin on the line after the command. */
function readDocuments(reader: ShellReader, scope: Scope): void {
  for (const { end, indented, literal, command } of reader.documents.splice(0)) {
    const lines: string[] = [];
    while (!reader.isAtEnd) {
      const line = reader.skip(/[^\n]*/y);
      reader.at++;
      if ((indented ? line.replace(/^\t+/, "") : line) === end) break;
      lines.push(line);
    }
    const body = lines.join("\n");
    command.input = literal ? body : readQuoted(reader.inside(body), scope);
  }
}
