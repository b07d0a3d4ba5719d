import { singleLine } from "../../lib/signalText.js";
import { SIGNAL_MARKER } from "./signalBlock.js";

/**
 * Finds signal blocks in any Markdown text. Agents write them by hand, so three forms are
 * recognised. The text may be a megabyte of headings or unclosed fences, so each search reads it
 * only once; an obvious pattern would start over at every heading.
 */

/**
 * The values of a block by lower-case key. A Map, because agents choose the keys and a plain object
 * would mix them up with its own members.
 */
export type SignalPayload = ReadonlyMap<string, string>;

interface ParsedSignal {
  /** The block's text, trimmed. */
  body: string;
  payload: SignalPayload;
}

/**
 * Every distinct block: first those below headings, then fenced ones, then those after a bare
 * marker line.
 */
export function parseSignalPayloads(raw: string): ParsedSignal[] {
  const blocks = new Map<string, ParsedSignal>();
  for (const { body, payload } of everySignalBlock(raw)) {
    if (!blocks.has(body)) blocks.set(body, { body, payload });
  }
  return [...blocks.values()];
}

interface SignalOccurrence extends ParsedSignal {
  /** The number of the search that found the block. Most blocks are found by several searches. */
  search: number;
  /** Where the block begins in the text. */
  at: number;
}

/** Like `parseSignalPayloads`, but with every repetition. */
export function* everySignalBlock(raw: string): Generator<SignalOccurrence> {
  if (!MARKER_WORD_RE.test(raw)) return;
  const payloads = new Map<string, SignalPayload | null>();
  for (const [search, bodiesOf] of [headingBodies, fencedBodies, markerLineBodies].entries()) {
    for (const { at, text } of bodiesOf(raw)) {
      const body = text.trim();
      const known = payloads.get(body);
      const payload = known === undefined ? parseSignalBody(body) : known;
      payloads.set(body, payload);
      if (payload) yield { search, at, body, payload };
    }
  }
}

/**
 * What the text ends with, if that is a signal block or was meant as one. Nothing follows the fence
 * that closes it.
 */
export function closingSignal(text: string): string | undefined {
  const lines = text.trimEnd().split("\n");
  const words = lines.map((line) => line.trim());
  const begin = words.findLastIndex((line) => MARKER_LINE_RE.test(line));
  const end = words.indexOf(FENCE, begin);
  const isLast = begin !== -1 && (end === -1 || end === lines.length - 1);
  return isLast ? lines.slice(begin).join("\n") : undefined;
}

/** Null when the text holds no key. If a key occurs twice, the later line counts. */
export function parseSignalBody(body: string): SignalPayload | null {
  if (!body.includes("=")) return null;
  const payload = new Map<string, string>();
  for (const line of body.split(/\r?\n/)) {
    const equals = line.indexOf("=");
    if (equals === -1) continue;
    const key = line.slice(0, equals).trim().toLowerCase();
    const value = singleLine(line.slice(equals + 1));
    if (key && value) payload.set(key, value);
  }
  return payload.size > 0 ? payload : null;
}

const MARKER_WORD_RE = new RegExp(SIGNAL_MARKER, "i");
const MARKER_RE = new RegExp(`${SIGNAL_MARKER}:`, "i");
/** In their own windows, agents begin each message with a dot, which is copied with it. */
const MARKER_LINE_RE = new RegExp(`^(?:[●⏺•]\\s*)?${SIGNAL_MARKER}:$`, "i");
const FENCE = "```";

interface FoundText {
  text: string;
  at: number;
}

/** The text of the first fenced block after each heading, whatever stands in between. */
export function* headingBodies(raw: string, opening = openingFence()): Generator<FoundText> {
  const heading = new RegExp(`(?<![^\\n])##+\\s*${SIGNAL_MARKER}[^\\S\\n]*(?![^\\n])`, "gi");
  while (heading.test(raw)) {
    opening.lastIndex = heading.lastIndex;
    if (!opening.test(raw)) return;
    const closing = raw.indexOf(`\n${FENCE}`, opening.lastIndex);
    if (closing === -1) return;
    yield { text: raw.slice(opening.lastIndex, closing), at: opening.lastIndex };
    heading.lastIndex = closing + 1 + FENCE.length;
  }
}

/** Fenced blocks that contain the marker and no backtick. */
function* fencedBodies(raw: string): Generator<FoundText> {
  const opening = openingFence();
  while (opening.test(raw)) {
    const start = opening.lastIndex;
    const end = raw.indexOf("`", start);
    if (end === -1) return;
    opening.lastIndex = end;
    if (end === start || raw[end - 1] !== "\n" || !raw.startsWith(FENCE, end)) continue;
    const text = raw.slice(start, end - 1);
    if (!MARKER_RE.test(text)) continue;
    yield { text, at: start };
    opening.lastIndex = end + FENCE.length;
  }
}

const KEY_LINE_RE = /^[a-z][\w-]*\s*=/i;

/** The `key=value` lines that directly follow a marker line. */
function* markerLineBodies(raw: string): Generator<FoundText> {
  let body: string[] | undefined;
  let at = 0;
  let end = -1;
  while (end < raw.length) {
    const start = end + 1;
    const lineFeed = raw.indexOf("\n", start);
    end = lineFeed === -1 ? raw.length : lineFeed;
    const line = raw.slice(start, end).trim();
    if (body) {
      if (KEY_LINE_RE.test(line)) {
        body.push(line);
        continue;
      }
      if (line === "" && body.length === 1) continue;
      yield { text: body.join("\n"), at };
      body = undefined;
    }
    if (!MARKER_LINE_RE.test(line)) continue;
    body = [`${SIGNAL_MARKER}:`];
    at = start;
  }
  if (body) yield { text: body.join("\n"), at };
}

/** Three backticks, an optional word and the end of the line. */
function openingFence(): RegExp {
  return /```[\w-]*\r?\n/g;
}
