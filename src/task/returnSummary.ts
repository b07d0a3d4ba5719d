/**
 * What a return comes to, in one sentence. When the operator chooses the return as his direction, this
 * sentence is his recorded decision, and every later agent gets it.
 */
import { parseSignalPayloads } from "../../common/board/packet/signalPayloads.js";
import { singleLine } from "../../common/board/signalText.js";
import { displayText } from "../../common/lib/displayText.js";
import { isWorkReport } from "../drift/textCheck/workReports.js";
import { stripTerminalEscapes } from "../lib/redaction.js";

const SUMMARY_CHARS = 140;

/**
 * The signal's verdict, or else the first sentence. One that only says "Done" stands back behind the
 * next. Nothing: the return is all code, markup or data.
 */
export function returnSummary(body: string): string | undefined {
  const text = stripTerminalEscapes(body);
  if (text.trim() === "") return "(empty return)";
  let first: string | undefined;
  for (const sentence of candidatesIn(text)) {
    first ??= sentence;
    if (!isWorkReport(sentence)) return shortened(sentence);
  }
  return first && shortened(first);
}

function shortened(sentence: string): string {
  return sentence.length > SUMMARY_CHARS
    ? `${sentence.slice(0, SUMMARY_CHARS - 1).trimEnd()}…`
    : sentence;
}

const SENTENCES = new Intl.Segmenter("en", { granularity: "sentence" });
/** Of one paragraph: no sentence is longer, and an endless line costs nothing. */
const SEARCHED_CHARS = 2000;

function* candidatesIn(text: string): Generator<string> {
  const verdicts = parseSignalPayloads(text).flatMap(({ payload }) => payload.get("verdict") ?? []);
  for (const paragraph of [...verdicts.slice(0, 1), ...paragraphsIn(text)]) {
    for (const { segment } of SENTENCES.segment(paragraph.slice(0, SEARCHED_CHARS))) {
      const sentence = displayText(singleLine(segment));
      // "Here it is:" leads to something that isn't a sentence.
      if (sentence !== "" && !sentence.endsWith(":")) yield sentence;
    }
  }
}

const CODE_FENCE_RE = /^```(?!\s*(?:text|txt|markdown|md)?\s*$)/i;
/** From here on everything is markup, or a patch. */
const CODE_START_RE = /<svg[\s>]|<!doctype |<html[\s>]|^diff --git |^--- [ab]\/|^@@ .+ @@/i;
/** Markup, tables, data, and the lines of a signal. */
const CODE_LINE_RE = /^(?:[<{}|+@\]]|\[["{[]|[\w-]+=|TAVRIN_SIGNAL)/i;

/** The running text, and behind it the headings. */
function paragraphsIn(text: string): string[] {
  const paragraphs: string[] = [];
  const headings: string[] = [];
  let isCode = false;
  /** The line before this one, as long as the paragraph goes on. */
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
    if (words === "" || line.startsWith("#")) {
      if (words !== "") headings.push(words);
      before = "";
    } else if (isWrapped(before, line)) {
      paragraphs.push(`${paragraphs.pop()} ${words}`);
      before = line;
    } else {
      paragraphs.push(words);
      before = line;
    }
    if (codeStart !== -1) break;
  }
  return [...paragraphs, ...headings];
}

const LIST_MARK_RE = /^(?:[#>*-]|\d+[.)])\s/;

/** Without the signs of Markdown; empty when the line isn't one of words. */
function wordsOf(line: string): string {
  const words = line
    .replaceAll("**", "")
    .replace(/^[#>*\s-]+/, "")
    .replace(LIST_MARK_RE, "")
    .trim();
  return CODE_LINE_RE.test(words) ? "" : words;
}

const WRAPPED_FROM = 50;

/** Nobody ends a long line in the middle of a sentence but to go on in the next. */
function isWrapped(before: string, line: string): boolean {
  if (before === "" || LIST_MARK_RE.test(line)) return false;
  return before.length >= WRAPPED_FROM || /^\p{Ll}/u.test(line);
}
