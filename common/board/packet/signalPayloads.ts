import { singleLine } from "../signalText.js";
import { SIGNAL_MARKER } from "./signalBlock.js";

/**
 * Finds signal blocks in any Markdown. Agents write them by hand, so they are read in three ways.
 * The text is theirs and can be a megabyte of headings or open fences: every search goes through it
 * once. An obvious pattern for each search would start over at every heading.
 */

/** What a block says, by lower-case key. The keys are an agent's text, so never a plain object. */
export type SignalPayload = ReadonlyMap<string, string>;

interface ParsedSignal {
  /** The block's text, trimmed. */
  body: string;
  payload: SignalPayload;
}

/** The blocks below headings, then the fenced ones, then those at bare marker lines; each text once. */
export function parseSignalPayloads(raw: string): ParsedSignal[] {
  const blocks = new Map<string, ParsedSignal>();
  for (const { body, payload } of everySignalBlock(raw)) {
    if (!blocks.has(body)) blocks.set(body, { body, payload });
  }
  return [...blocks.values()];
}

interface SignalOccurrence extends ParsedSignal {
  /** Which of the searches found it. Most blocks are found by several, and by each of them once. */
  search: number;
}

/** The same, with every repetition. */
export function* everySignalBlock(raw: string): Generator<SignalOccurrence> {
  if (!MARKER_WORD_RE.test(raw)) return;
  const payloads = new Map<string, SignalPayload | null>();
  for (const [search, bodiesOf] of [headingBodies, fencedBodies, markerLineBodies].entries()) {
    for (const found of bodiesOf(raw)) {
      const body = found.trim();
      const known = payloads.get(body);
      const payload = known === undefined ? parseSignalBody(body) : known;
      payloads.set(body, payload);
      if (payload) yield { search, body, payload };
    }
  }
}

/** null: the body holds no key. Of two lines with the same key the later one counts. */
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
const MARKER_LINE_RE = new RegExp(`^${SIGNAL_MARKER}:$`, "i");
const FENCE = "```";

/** From each heading to the next fence that opens a block, whatever lies between them. */
export function* headingBodies(raw: string, opening = openingFence()): Generator<string> {
  const heading = new RegExp(`(?<![^\\n])##+\\s*${SIGNAL_MARKER}[^\\S\\n]*(?![^\\n])`, "gi");
  while (heading.test(raw)) {
    opening.lastIndex = heading.lastIndex;
    if (!opening.test(raw)) return;
    const closing = raw.indexOf(`\n${FENCE}`, opening.lastIndex);
    if (closing === -1) return;
    yield raw.slice(opening.lastIndex, closing);
    heading.lastIndex = closing + 1 + FENCE.length;
  }
}

/** Fences that hold the marker and no backtick. */
function* fencedBodies(raw: string): Generator<string> {
  const opening = openingFence();
  while (opening.test(raw)) {
    const start = opening.lastIndex;
    const end = raw.indexOf("`", start);
    if (end === -1) return;
    opening.lastIndex = end;
    if (end === start || raw[end - 1] !== "\n" || !raw.startsWith(FENCE, end)) continue;
    const body = raw.slice(start, end - 1);
    if (!MARKER_RE.test(body)) continue;
    yield body;
    opening.lastIndex = end + FENCE.length;
  }
}

const KEY_LINE_RE = /^[a-z][\w-]*\s*=/i;

/** The key lines that follow a marker line, up to a blank line or any other one. */
function* markerLineBodies(raw: string): Generator<string> {
  let body: string[] | undefined;
  for (const rawLine of raw.split(/\r?\n/)) {
    const line = rawLine.trim();
    if (body) {
      if (KEY_LINE_RE.test(line)) {
        body.push(line);
        continue;
      }
      if (line === "" && body.length === 1) continue;
      yield body.join("\n");
      body = undefined;
    }
    if (MARKER_LINE_RE.test(line)) body = [`${SIGNAL_MARKER}:`];
  }
  if (body) yield body.join("\n");
}

/** Three backticks, an optional word and the end of the line. */
function openingFence(): RegExp {
  return /```[\w-]*\r?\n/g;
}
