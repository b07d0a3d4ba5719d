import path from "node:path";
import type { OrderedCommands } from "./orderedCommands.js";

/** What the operator asks of an agent often needs his newest work, so it may also merge. */
const COMMITTING = ["git add:*", "git commit:*", "git merge:*"];

/** Allows Claude Code what its brief orders, and nothing else. */
export function claudeRules(orders: OrderedCommands): string[] {
  const { checks, install, reconnect = [], look = [], files = [] } = orders;
  const ordered = [...reconnect, ...checks, ...(install ? [install] : [])];
  const written = ordered.flatMap(withShortForm).flatMap(writtenForms);
  const commands = [...COMMITTING, ...written].map((command) => `Bash(${command})`);
  return [
    ...commands,
    ...look.map((folder) => `Read(/${patternOf(folder)}/**)`),
    ...files.map((file) => `Read(/${patternOf(file)})`),
  ];
}

/**
 * A place as rules for reading have it. With one, Claude Code's file tools, `ls` and `diff` work there.
 * What a rule would take for a pattern of its own stands for any one character.
 */
function patternOf(place: string): string {
  return place
    .split(path.sep)
    .join("/")
    .replace(/^([a-z]):/i, (_, drive) => `/${drive.toLowerCase()}`)
    .replace(/[()[\]{}*?!\\]/g, "?");
}

/** Agents also write `npm test`, which runs the same script. With Bun, it would be something else. */
function withShortForm(words: readonly string[]): (readonly string[])[] {
  const isLong = /^(?:npm|pnpm|yarn) run test$/.test(words.slice(-3).join(" "));
  return isLong ? [words, [...words.slice(0, -2), "test"]] : [words];
}

/**
 * A command as an agent may write it for a shell. None if it contains a character that a rule would
 * take for a pattern, or that a shell replaces even inside quotes.
 */
function writtenForms(words: readonly string[]): string[] {
  const startsShell = words.some((word) => /^(?:.*\/)?\w*sh$/.test(word));
  const isFree = (word: string) => word.includes("*") && (startsShell || !FILES.test(word));
  if (words.some((word) => isFree(word) || /[()[\]{}"'`$\\!\p{Cc}]/u.test(word))) return [];
  const quoted = (mark: string, plain = /^[\w./:@%+=,-]+$/) =>
    words.map((word) => (plain.test(word) ? word : mark + word + mark)).join(" ");
  return [...new Set([quoted('"'), quoted("'"), quoted('"', /^[\w./:@%+=,*-]+$/)])];
}

/**
 * Names files, as `test/*.js` does. In a rule, `*` stands for anything, so in the name of a script or a
 * test (`test:*`, `*.ShopTest`), or in a line for a shell, it would allow other commands too.
 */
const FILES = /^[\w./@*-]+\.[a-z]\w{0,4}$/;
