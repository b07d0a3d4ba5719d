import { cleanEvidenceRef } from "../../lib/signalText.js";

/** A path or web address in backticks. */
const QUOTED_RE =
  /`((?:(?:docs|packages|apps|tools)[\\/]|[A-Za-z]:[\\/])[^`\n\r]+|https?:\/\/[^\s`]+)`/g;
const PROJECT_PATH_RE = /(?:docs|packages|apps|tools)[\\/][\w./\\-]+/g;
/** A part of a line, without backticks, that may hold a path with a drive letter. */
const DRIVE_LINE_RE = /(?<![^\n\r`])[^\n\r`]*:[\\/][^\n\r`]*/g;
/** The drive letter must stand alone, so that the end of "https:" doesn't match. */
const DRIVE_PATH_RE = /\b[A-Za-z]:[\\/].+?\.[A-Za-z0-9]+/gs;
const REPORT_LINE_RE = /(?<![^\n])report[^\S\n]*=([^\n]*)/gi;
const WEB_ADDRESS_RE = /https?:\/\/[^\s)`]+/g;

/** The evidence that a text refers to, as written there. Each reference occurs once. */
export function evidenceTextsIn(text: string): ReadonlySet<string> {
  const found = new Set(referencesIn(text));
  found.delete("");
  return found;
}

/**
 * A generator, because building lists of every repeated reference took most of the time on large
 * packets.
 */
function* referencesIn(text: string): Generator<string> {
  for (const [, quoted = ""] of text.matchAll(QUOTED_RE)) yield quoted;
  for (const [path] of text.matchAll(PROJECT_PATH_RE)) yield upToLastExtension(path);
  for (const [line] of text.matchAll(DRIVE_LINE_RE)) {
    // Cutting the text after the last extension keeps the search linear: without it, many paths
    // that never end in an extension would take quadratic time.
    yield* upToLastExtension(line).match(DRIVE_PATH_RE) ?? [];
  }
  for (const [, report = ""] of text.matchAll(REPORT_LINE_RE)) yield report;
  for (const [address] of text.matchAll(WEB_ADDRESS_RE)) yield address;
}

/** The number of distinct references in a packet's text. */
export function evidenceCountFromMarkdown(text: string): number {
  const references = new Set(Array.from(evidenceTextsIn(text), cleanEvidenceRef));
  references.delete("");
  return references.size;
}

/** The text up to its last file extension; empty when it has none. */
function upToLastExtension(text: string): string {
  return /^.*\.[A-Za-z0-9]+/s.exec(text)?.[0] ?? "";
}
