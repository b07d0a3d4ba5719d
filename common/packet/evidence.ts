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

/** What a text refers to as evidence, as it is written there, kind by kind. */
export function evidenceTextsIn(text: string): string[] {
  return [
    ...firstGroups(text, QUOTED_RE),
    ...matches(text, PROJECT_PATH_RE).map(upToLastExtension),
    // Cut behind the last extension, a stretch never lets the search run into nothing again and
    // again: many beginnings without an end would take quadratic time.
    ...matches(text, DRIVE_LINE_RE).flatMap((line) =>
      matches(upToLastExtension(line), DRIVE_PATH_RE),
    ),
    ...firstGroups(text, REPORT_LINE_RE),
    ...matches(text, WEB_ADDRESS_RE),
  ].filter((found) => found !== "");
}

/** How many different references a packet's text holds. */
export function evidenceCountFromMarkdown(text: string): number {
  const references = new Set(evidenceTextsIn(text).map(cleanEvidenceRef));
  references.delete("");
  return references.size;
}

function matches(text: string, pattern: RegExp): string[] {
  return text.match(pattern) ?? [];
}

function firstGroups(text: string, pattern: RegExp): string[] {
  return Array.from(text.matchAll(pattern), (match) => match[1] ?? "");
}

/** The beginning that ends in a dot and the letters or digits after it; empty when none does. */
function upToLastExtension(text: string): string {
  return /^.*\.[A-Za-z0-9]+/s.exec(text)?.[0] ?? "";
}
