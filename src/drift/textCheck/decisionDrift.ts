/**
 * Finds returns that bring back what the operator turned down, or name what he listed under
 * "Don't do". It compares words and understands nothing, so it stays quiet where it may be wrong:
 * short alternatives aren't looked for, quoted and discussed ones don't count, and a return that
 * seems to go against everything goes against nothing.
 */

import type { CanonDecision, ContinuityCanon } from "../../../common/board/canon.js";
import { SIGNAL_MARKER } from "../../../common/board/packet/signalBlock.js";
import { contentTokens } from "../../../common/lib/contentTokens.js";
import { stripDontDoPrefix } from "./dontDo.js";
import {
  clipQuote,
  isDistinct,
  isPhrase,
  normalizeForMatch,
  placesInOriginal,
} from "./matchText.js";
import { isWorkReport } from "./workReports.js";

/** One decision that a return seems to go against. */
export interface DriftFlag {
  contradictedDecisionId: string;
  decisionText: string;
  recordedAt: string;
  verifyUrl?: string;
  evidence: {
    /** What the return brings back, as it was recorded. */
    matchedAlternative?: string;
    decisionQuote: string;
    returnQuote: string;
  };
  explanation: string;
  source: "deterministic" | "automated-comparison";
}

const QUOTE_MAX_CHARS = 300;
const MASK_RADIUS = 300;
const OVERLAP_MIN = 0.8;
const ECHO_MIN_CHARS = 8;
const DECISIONS_MAX = 3;

export function detectDecisionDrift(check: {
  returnBody?: string | null;
  canon?: Pick<ContinuityCanon, "decisions"> | null;
}): DriftFlag[] {
  const decisions = check.canon?.decisions ?? [];
  if (decisions.length === 0 || !check.returnBody?.trim()) return [];
  const searched = readReturn(check.returnBody, decisions);
  const flags: DriftFlag[] = [];
  for (const decision of decisions.toReversed()) {
    const masks = masksFor(decision, searched);
    for (const alternative of testedAlternatives(decision)) {
      const quote = findReproposal(alternative, searched, masks);
      if (quote === undefined) continue;
      if (flags.length === DECISIONS_MAX) return [];
      flags.push(flagOf(decision, alternative, quote));
      break;
    }
  }
  return flags;
}

/**
 * The others of a chosen direction are what agents said of their work. Where that is only how it went,
 * every later return says the same. Earlier builds also kept a line of markup or of a signal block.
 */
export function testedAlternatives({ origin, alternatives }: CanonDecision): readonly string[] {
  if (origin !== "choose") return alternatives;
  return alternatives.filter((text) => !isWorkReport(text) && !NO_SENTENCE_RE.test(text));
}

const NO_SENTENCE_RE = new RegExp(`^(?:<|${SIGNAL_MARKER})`, "i");

function flagOf(decision: CanonDecision, alternative: string, quote: string): DriftFlag {
  return {
    contradictedDecisionId: decision.id,
    decisionText: decision.decisionText,
    recordedAt: decision.decidedAt,
    ...(decision.verifyUrl && { verifyUrl: decision.verifyUrl }),
    evidence: {
      matchedAlternative: alternative,
      decisionQuote: decision.decisionText,
      returnQuote: quote,
    },
    explanation: explain(decision, alternative),
    source: "deterministic",
  };
}

function explain({ decisionText, decidedAt }: CanonDecision, alternative: string): string {
  const named = `'${clipQuote(alternative)}'`;
  const decided = `'${clipQuote(decisionText)}'`;
  if (stripDontDoPrefix(decisionText) === undefined) {
    return `Contradicts recorded decision: this return re-proposes ${named}, which you rejected when you chose ${decided} (recorded ${decidedAt}).`;
  }
  const recorded = decidedAt === "" ? "" : `, recorded ${decidedAt}`;
  return `Mentions something you listed under Don't do: this return names ${named} (from ${decided}${recorded}). It may say it did it or that it didn't — a text match, not a verdict.`;
}

// The return, taken apart once for all decisions

interface Range {
  start: number;
  end: number;
}

interface SearchedReturn {
  body: string;
  normalized: string;
  /** Of the normalized text; worked out once something is found. */
  places: () => Uint32Array;
  lines: readonly Range[];
  /** The lines in which each word of an alternative occurs. */
  linesByToken: ReadonlyMap<string, readonly number[]>;
  /** Quotations, and talk about alternatives. */
  masks: readonly Range[];
}

function readReturn(body: string, decisions: readonly CanonDecision[]): SearchedReturn {
  const lines = lineRanges(body);
  const wanted = new Set(
    decisions.flatMap(({ alternatives }) => alternatives.flatMap((text) => contentTokens(text))),
  );
  const linesByToken = new Map<string, number[]>();
  for (const [index, { start, end }] of lines.entries()) {
    for (const token of contentTokens(body.slice(start, end))) {
      if (!wanted.has(token)) continue;
      const found = linesByToken.get(token);
      if (found) found.push(index);
      else linesByToken.set(token, [index]);
    }
  }
  const quoted = lines.filter(({ start, end }) => /^\s*>/.test(body.slice(start, end)));
  const discussions = [...body.matchAll(/considered alternatives|chosen over/gi)].map((match) =>
    widened(body, match.index, match.index + match[0].length),
  );
  const masks = merged([...quoted, ...discussions]);
  let known: Uint32Array | undefined;
  const places = () => {
    known ??= placesInOriginal(body);
    return known;
  };
  return { body, normalized: normalizeForMatch(body), places, lines, linesByToken, masks };
}

function lineRanges(body: string): Range[] {
  const lines: Range[] = [];
  let start = 0;
  while (start <= body.length) {
    const feed = body.indexOf("\n", start);
    const end = feed === -1 ? body.length : feed;
    lines.push({ start, end });
    start = end + 1;
  }
  return lines;
}

/** A return that repeats a decision's own words is talking about it, there and nearby. */
function masksFor(decision: CanonDecision, searched: SearchedReturn): readonly Range[] {
  const echo = normalizeForMatch(decision.decisionText);
  if (echo.length < ECHO_MIN_CHARS) return searched.masks;
  const echoes = [...occurrences(echo, searched)].map(({ start, end }) =>
    widened(searched.body, start, end),
  );
  return echoes.length === 0 ? searched.masks : merged([...searched.masks, ...echoes]);
}

function widened(body: string, start: number, end: number): Range {
  return {
    start: Math.max(0, start - MASK_RADIUS),
    end: Math.min(body.length, end + MASK_RADIUS),
  };
}

/** In order, without overlaps, so that a place is looked up by halves. */
function merged(ranges: readonly Range[]): Range[] {
  const result: Range[] = [];
  for (const range of ranges.toSorted((a, b) => a.start - b.start)) {
    const last = result.at(-1);
    if (last && range.start < last.end) last.end = Math.max(last.end, range.end);
    else result.push({ ...range });
  }
  return result;
}

function isMasked({ start, end }: Range, masks: readonly Range[]): boolean {
  let low = 0;
  let high = masks.length;
  while (low < high) {
    const middle = (low + high) >> 1;
    if ((masks[middle]?.end ?? 0) > start) high = middle;
    else low = middle + 1;
  }
  const next = masks[low];
  return next !== undefined && next.start < end;
}

// One alternative

/** The words with which the return brings the alternative back. */
function findReproposal(
  alternative: string,
  searched: SearchedReturn,
  masks: readonly Range[],
): string | undefined {
  const phrase = normalizeForMatch(alternative);
  if (isPhrase(phrase)) {
    for (const found of occurrences(phrase, searched)) {
      if (isMasked(found, masks)) continue;
      return searched.body.slice(found.start, found.end).slice(0, QUOTE_MAX_CHARS);
    }
  }
  const tokens = contentTokens(alternative);
  if (!isDistinct(tokens)) return undefined;
  const line = bestLine(tokens, searched, masks);
  return line && searched.body.slice(line.start, line.end).trim().slice(0, QUOTE_MAX_CHARS);
}

/** Where the phrase stands in the return itself. Places may overlap. */
function* occurrences(phrase: string, { normalized, places }: SearchedReturn): Generator<Range> {
  if (phrase === "") return;
  for (let at = normalized.indexOf(phrase); at !== -1; at = normalized.indexOf(phrase, at + 1)) {
    const start = places()[at] ?? 0;
    yield { start, end: (places()[at + phrase.length - 1] ?? start) + 1 };
  }
}

/** The first line that has most of the words, if it has enough of them. */
function bestLine(
  tokens: readonly string[],
  { lines, linesByToken }: SearchedReturn,
  masks: readonly Range[],
): Range | undefined {
  const counts = new Map<number, number>();
  for (const token of tokens) {
    for (const line of linesByToken.get(token) ?? []) {
      counts.set(line, (counts.get(line) ?? 0) + 1);
    }
  }
  let best: { index: number; count: number } | undefined;
  for (const [index, count] of counts) {
    if (count / tokens.length < OVERLAP_MIN) continue;
    const isBetter = !best || count > best.count || (count === best.count && index < best.index);
    const line = lines[index];
    if (isBetter && line && !isMasked(line, masks)) best = { index, count };
  }
  return best && lines[best.index];
}
