import type { OrderedCommands } from "./orderedCommands.js";

/** What the operator asks of an agent often needs his newest work, so it may also merge. */
const COMMITTING = ["git add:*", "git commit:*", "git merge:*"];

/** Allows Claude Code the commands that its brief orders, and no others. */
export function claudeCommandRules(orders: OrderedCommands): string[] {
  const { checks, install, reconnect = [] } = orders;
  const ordered = [...reconnect, ...checks, ...(install ? [install] : [])];
  const written = ordered.flatMap(withShortForm).flatMap(writtenForms);
  return [...COMMITTING, ...written].map((command) => `Bash(${command})`);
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
  if (words.some((word) => /[()[\]{}"'`$\\!\p{Cc}]/u.test(word))) return [];
  if (words.some((word, index) => word.includes("*") && !isFileName(word, words[index - 1])))
    return [];
  const quoted = (mark: string, plain = /^[\w./:@%+=,-]+$/) =>
    words.map((word) => (plain.test(word) ? word : mark + word + mark)).join(" ");
  return [...new Set([quoted('"'), quoted("'"), quoted('"', /^[\w./:@%+=,*-]+$/)])];
}

/**
 * Whether a word with a `*`, which stands for anything in a rule, names files, as in `test/*.js`. In the
 * name of a script (`test:*`) or a line for a shell, it would allow any command.
 */
function isFileName(word: string, before = ""): boolean {
  return /^[\w./@=*-]+\.\w+$/.test(word) && !/^(?:\w*sh|-\w*c)$/.test(before);
}
