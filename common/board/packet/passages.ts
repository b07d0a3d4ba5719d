/** Finds the readable text in what an agent wrote, without code, markup and data. */

interface Passage {
  words: string;
  isHeading: boolean;
}

const CODE_FENCE_RE = /^```(?!\s*(?:text|txt|markdown|md)?\s*$)/i;
/** Matches the start of markup or a patch. Everything after it belongs to that too. */
const CODE_START_RE = /<svg[\s>]|<!doctype |<html[\s>]|^diff --git |^--- [ab]\/|^@@ .+ @@/i;
/** Matches markup, tables, data, and the lines of a signal block. */
const CODE_LINE_RE = /^(?:[<{}|+@\]]|\[["{[]|[\w-]+=|TAVRIN_SIGNAL)/i;

/** The paragraphs, list entries and headings of a text, without its code, markup and data. */
export function passagesIn(text: string): Passage[] {
  const passages: Passage[] = [];
  let isCode = false;
  /** The previous line, if this one can continue it. */
  let before = "";
  for (const written of text.split(/\r?\n/)) {
    const line = written.trim();
    if (line.startsWith("```")) {
      isCode = !isCode && CODE_FENCE_RE.test(line);
      before = "";
      continue;
    }
    if (isCode) continue;
    const codeStart = line.search(CODE_START_RE);
    const words = wordsOf(codeStart === -1 ? line : line.slice(0, codeStart));
    const isHeading = line.startsWith("#");
    const last = passages.at(-1);
    if (last && words !== "" && isWrapped(before, line)) last.words += ` ${words}`;
    else if (words !== "") passages.push({ words, isHeading });
    before = words === "" || isHeading ? "" : line;
    if (codeStart !== -1) break;
  }
  return passages;
}

const LINE_MARK_RE = /^(?:[#>*-]|\d+[.)])\s/;

/** Removes Markdown formatting. Empty if the line is code, markup or data. */
function wordsOf(line: string): string {
  const words = line
    .replaceAll("**", "")
    .replace(/^[#>*\s-]+/, "")
    .replace(LINE_MARK_RE, "")
    .trim();
  return CODE_LINE_RE.test(words) ? "" : words;
}

const WRAPPED_FROM = 50;

/**
 * Whether the line continues the previous one: if that was long, or if this one starts with a
 * lower-case letter.
 */
function isWrapped(before: string, line: string): boolean {
  if (before === "" || LINE_MARK_RE.test(line)) return false;
  return before.length >= WRAPPED_FROM || /^\p{Ll}/u.test(line);
}
