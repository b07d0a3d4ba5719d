import { cleanEvidenceRef } from "../signalText.js";

/** A path or address between two backticks. */
const QUOTED_RE =
  /`((?:(?:docs|packages|apps|tools)[\\/]|[A-Za-z]:[\\/])[^`\n\r]+|https?:\/\/[^\s`]+)`/g;
const PROJECT_PATH_RE = /(?:docs|packages|apps|tools)[\\/][\w./\\-]+/g;
/** A stretch between line ends and backticks that may hold a drive's path. */
const DRIVE_LINE_RE = /(?<![^\n\r`])[^\n\r`]*:[\\/][^\n\r`]*/g;
/** A drive's letter stands alone: the end of "https:" is none. */
const DRIVE_PATH_RE = /\b[A-Za-z]:[\\/].+?\.[A-Za-z0-9]+/gs;
const REPORT_LINE_RE = /(?<![^\n])report[^\S\n]*=([^\n]*)/gi;
const WEB_ADDRESS_RE = /https?:\/\/[^\s)`]+/g;

/** What a text refers to as evidence, as it is written there, kind by kind and each once. */
export function evidenceTextsIn(text: string): ReadonlySet<string> {
  const found = new Set(referencesIn(text));
  found.delete("");
  return found;
}

/** One after another: lists of all that a large packet repeats would take most of the time. */
function* referencesIn(text: string): Generator<string> {
  for (const [, quoted = ""] of text.matchAll(QUOTED_RE)) yield quoted;
  for (const [path] of text.matchAll(PROJECT_PATH_RE)) yield upToLastExtension(path);
  for (const [line] of text.matchAll(DRIVE_LINE_RE)) {
    // Cut behind the last extension, a stretch never lets the search run into nothing again and
    // again: many beginnings without an end would take quadratic time.
    yield* upToLastExtension(line).match(DRIVE_PATH_RE) ?? [];
  }
  for (const [, report = ""] of text.matchAll(REPORT_LINE_RE)) yield report;
  for (const [address] of text.matchAll(WEB_ADDRESS_RE)) yield address;
}

/** How many different references a packet's text holds. */
export function evidenceCountFromMarkdown(text: string): number {
  const references = new Set(Array.from(evidenceTextsIn(text), cleanEvidenceRef));
  references.delete("");
  return references.size;
}

/** The beginning that ends in a dot and the letters or digits after it; empty when none does. */
function upToLastExtension(text: string): string {
  return /^.*\.[A-Za-z0-9]+/s.exec(text)?.[0] ?? "";
}
