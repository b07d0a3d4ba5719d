/*
 * Builds the advice shown under the "Don't do" field. The text is split into cleaned lines, each
 * entry of a table picks the lines it applies to, and the matches are joined into one sentence per
 * entry. The predicates rest on `isTestableDontDo` and on a guess at what looks like a path.
 */
import { dontDoLines } from "../../common/board/packet/newTask.js";
import { isTestableDontDo } from "../drift/textCheck/dontDo.js";

/**
 * Warns about "Don't do" lines that the local check of returns can't match reliably. Null if there
 * are none.
 */
export function dontDoWarnings(text: string): string | null {
  const lines = dontDoLines(text.split(/\r?\n/));
  // The result is grouped by warning, not by line. “ab” and “cd” on two lines give one sentence
  // that quotes both and uses the plural text. A line can appear in several sentences, for
  // instance when it is short and also names a path.
  const warnings = WARNINGS.flatMap(({ applies, one, several }) => {
    const found = lines.filter(applies).map((line) => `“${line}”`);
    if (found.length === 0) return [];
    return `${found.join(", ")} ${found.length === 1 ? one : several}`;
  });
  return warnings.join(" ") || null;
}

const WARNINGS: readonly {
  applies: (line: string) => boolean;
  one: string;
  several: string;
}[] = [
  {
    applies: (line) => !isTestableDontDo(line),
    one: "is too short for the local check to match, so a result that mentions it won’t be flagged — it is still written into the task. Name it in a few more words (at least 4 words or about 12 letters).",
    several:
      "are too short for the local check to match, so a result that mentions them won’t be flagged — they are still written into the task. Name each in a few more words (at least 4 words or about 12 letters).",
  },
  {
    applies: isOnlyCaughtWordForWord,
    one: "is only caught word for word, so a result that puts it in another tense won’t be flagged. Add a few words about what it touches: the check also looks for a line without its first word, which catches some tense changes, though other wording can still be missed.",
    several:
      "are only caught word for word, so a result that puts them in another tense won’t be flagged. Add a few words about what each touches: the check also looks for a line without its first word, which catches some tense changes, though other wording can still be missed.",
  },
  {
    applies: (line) => line.split(" ").some(looksLikeFilePath),
    one: "names a file path, which is matched against the result’s words only — not against the files the agent changed.",
    several:
      "name file paths, which are matched against the result’s words only — not against the files the agent changed.",
  },
];

/**
 * True if the whole line can be matched but not what remains without its first word. “add a
 * package” passes as a whole while “a package” doesn't, so it gets the warning. A single word has
 * no space and is never reported here.
 */
function isOnlyCaughtWordForWord(line: string): boolean {
  const space = line.indexOf(" ");
  return space > 0 && isTestableDontDo(line) && !isTestableDontDo(line.slice(space + 1));
}

export function looksLikeFilePath(word: string): boolean {
  // Without the lookbehind, a long run of these characters inside a word would take extremely long.
  const token = word
    .replace(/^["'“”‘’(`[]+/, "")
    .replace(/(?<!["'“”‘’)\].,;:!?`])["'“”‘’)\].,;:!?`]+$/, "");
  // Two or more separators are enough. With exactly one, the word also needs a path-like start, a
  // separator at the end or a short extension: “docs/notes.md” counts through “.md”, but “and/or”
  // has none of these. Without a separator, “readme.md” doesn't count.
  const separators = token.match(/[\\/]/g)?.length ?? 0;
  if (separators !== 1) return separators > 1;
  return /^(?:[a-z]:|\.{1,2}|~)?[\\/]|[\\/]$|\.[a-z0-9]{1,8}$/i.test(token);
}
