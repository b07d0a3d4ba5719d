/** Asks the hosted referee whether a return contradicts recorded decisions. */
import { plainLine } from "../lib/serviceWords.js";

export interface DriftCompareRequest {
  /** The company whose models the agent runs on. */
  primaryVendor: string;
  /** Further companies that the referee must not be from. */
  avoidVendors?: readonly string[];
  decisions: readonly { summary: string }[];
  agentReturn: string;
  /** `auto` means that the check began without the operator's click. */
  origin?: "auto";
}

export interface Contradiction {
  claim: string;
  agent_side: string;
  /** What the agent wrote there. Absent if its side is in the referee's own words. */
  quote?: string;
  referee_side: string;
}

/**
 * `ok` means that an independent referee gave a valid answer. Only then does an empty list mean
 * that there is no drift.
 */
export type DriftCompareResult =
  | {
      ok: true;
      contradictions: readonly Contradiction[];
      refereeVendor: string;
      refereeModel: string;
      seals: number | null;
      /** How many secrets were removed from what the referee read. */
      passagesRemoved: number;
    }
  | DriftCompareFailure;

export interface DriftCompareFailure {
  ok: false;
  error: "no_licence" | "expired" | "network" | "invalid_request" | "could_not_check";
  message: string;
  /**
   * `held_by_boundary`: a rule of the operator forbade the check, and nothing was sent.
   * `answer_lost`: the referee may have done its work and been paid.
   */
  code?: "referee_not_independent" | "vendor_not_supported" | "held_by_boundary" | "answer_lost";
}

/** Ends a sentence, a paragraph or an item of a list, but not a line within a sentence. */
const SENTENCE_END = /(?<=[.!?…]["'”’»)]?)\s+(?=[^\sa-z])|\n(?=[ \t]*(?:\n|[-*•#|]|\d+[.)]))/;
/** A text without full stops isn't quoted whole. */
const MAX_CONTEXT = 300;

/**
 * The sentences of a text in which these words stand, as whole words and in the same order.
 * Undefined if they don't. A part of a sentence can say its opposite, as in "No tests were removed."
 */
export function quoteFrom(text: string, words: string): string | undefined {
  const sought = plainLine(words).replace(/^["'“”‘’«»….]+|["'“”‘’«»….]+$/g, "");
  const sentences = text.split(SENTENCE_END).map(plainLine).filter(Boolean);
  const written = sentences.join(" ");
  const isWordAt = (place: number) => /[\p{L}\p{N}]/u.test(written.charAt(place));
  for (
    let at = written.indexOf(sought);
    sought && at !== -1;
    at = written.indexOf(sought, at + 1)
  ) {
    const end = at + sought.length;
    if (!isWordAt(at - 1) && !isWordAt(end)) return withSentences(sentences, at, end);
  }
  return undefined;
}

function withSentences(sentences: readonly string[], start: number, end: number): string {
  const written = sentences.join(" ");
  let [from, to] = [0, -1];
  for (const { length } of sentences) {
    const next = to + 1;
    if (next <= start) from = next;
    to = next + length;
    if (to >= end) break;
  }
  const isLongBefore = start - from > MAX_CONTEXT;
  const isLongAfter = to - end > MAX_CONTEXT;
  const first = isLongBefore ? written.indexOf(" ", start - MAX_CONTEXT) : from;
  const last = isLongAfter ? written.lastIndexOf(" ", end + MAX_CONTEXT) : to;
  const quote = written.slice(Math.min(first, start), Math.max(last, end));
  return `${isLongBefore ? "…" : ""}${quote}${isLongAfter ? " …" : ""}`;
}
