import { singleLine } from "../signalText.js";
import { SIGNAL_MARKER } from "./signalBlock.js";

/**
 * Finds signal blocks in any Markdown. Agents write them by hand, so they are read in three ways.
 * The text is theirs and can be a megabyte of headings or open fences: every search goes through it
 * once. An obvious pattern for each search would start over at every heading.
 */

/** What a block says, by lower-case key. The keys are an agent's text, so never a plain object. */
export type SignalPayload = ReadonlyMap<string, string>;

export interface ParsedSignal {
  /** The block's text, trimmed. */
  body: string;
  payload: SignalPayload;
}

/** The blocks below headings, then the fenced ones, then those at bare marker lines. */
export function parseSignalPayloads(raw: string): ParsedSignal[] {
  const blocks: ParsedSignal[] = [];
  if (!MARKER_WORD_RE.test(raw)) return blocks;
  const seenBodies = new Set<string>();
  for (const search of [headingBodies, fencedBodies, markerLineBodies]) {
    for (const body of search(raw)) pushSignalBlock(blocks, seenBodies, body);
  }
  return blocks;
}

/** Adds the block unless it is empty, holds no key, or was already found in the same text. */
export function pushSignalBlock(
  blocks: ParsedSignal[],
  seenBodies: Set<string>,
  body: string,
): void {
  const trimmed = body.trim();
  if (trimmed === "" || seenBodies.has(trimmed)) return;
  const payload = parseSignalBody(trimmed);
  if (!payload) return;
  seenBodies.add(trimmed);
  blocks.push({ body: trimmed, payload });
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
