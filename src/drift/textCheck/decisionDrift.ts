/**
 * Finds returns that bring back what the operator rejected, or mention something listed under
 * "Don't do". It only compares words, so it says nothing where it could easily be wrong: it doesn't
 * search for short alternatives, it ignores quotations and discussions, and if a return seems to go
 * against everything, it reports nothing.
 */

import type { CanonDecision, ContinuityCanon } from "../../../common/board/canon.js";
import { contentTokens } from "../../../common/lib/contentTokens.js";
import { addTo } from "../../../common/lib/groups.js";
import { deniedPlaces, ownDenials } from "./denials.js";
import { stripDontDoPrefix } from "./dontDo.js";
import {
  clipQuote,
  isDistinct,
  isPhrase,
  normalizeForMatch,
  placesInOriginal,
} from "./matchText.js";
import { soughtIn } from "./ruledOut.js";
import { asReported } from "./verbForms.js";

/** A decision that a return seems to go against. */
export interface DriftFlag {
  contradictedDecisionId: string;
  decisionText: string;
  recordedAt: string;
  verifyUrl?: string;
  evidence: {
    /** The rejected alternative that the return brings back. The text check always names it. */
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
  const sought = decisions
    .toReversed()
    .map((decision) => ({ decision, alternatives: soughtIn(decision) }));
  const searched = readReturn(check.returnBody, sought);
  const flags: DriftFlag[] = [];
  for (const each of sought) {
    const flag = broughtBack(each, searched);
    if (!flag) continue;
    if (flags.length === DECISIONS_MAX) return [];
    flags.push(flag);
  }
  return flags;
}

/** The same flags by the ids of their decisions. */
export function driftByDecision(
  returnBody: string,
  decisions: readonly CanonDecision[],
): ReadonlyMap<string, DriftFlag> {
  const flags = detectDecisionDrift({ returnBody, canon: { decisions } });
  return new Map(flags.map((flag) => [flag.contradictedDecisionId, flag]));
}

interface Sought {
  decision: CanonDecision;
  alternatives: readonly string[];
}

function broughtBack(
  { decision, alternatives }: Sought,
  searched: SearchedReturn,
): DriftFlag | undefined {
  const masks = masksFor(decision, searched);
  // What is listed under Don't do is flagged wherever it is mentioned.
  const isDontDo = stripDontDoPrefix(decision.decisionText) !== undefined;
  for (const alternative of alternatives) {
    // A rejected "replace jQuery" is reported as "replaced jQuery".
    const forms = isDontDo ? [alternative] : asReported(alternative);
    const own = ownDenials(forms);
    const denials = denialsBut(own, searched);
    // In "no build step", the denial belongs to the alternative.
    const countsDenials = !isDontDo && deniedPlaces(alternative, own).length === 0;
    const isApart = (place: Range) =>
      isMasked(place, masks) || (countsDenials && isDenied(place, denials()));
    const quote =
      firstOf(forms, (form) => findPhrase(form, searched, isApart)) ??
      findWords(
        alternative,
        searched,
        (line) =>
          isMasked(line, masks) ||
          (countsDenials && !hasWords(alternative, withoutDenials(line, searched, own))),
      );
    if (quote !== undefined) return flagOf(decision, quote, alternative);
  }
  return undefined;
}

function firstOf<Item, Found>(
  items: readonly Item[],
  find: (item: Item) => Found | undefined,
): Found | undefined {
  for (const item of items) {
    const found = find(item);
    if (found !== undefined) return found;
  }
  return undefined;
}

/**
 * In "merged without a review", the agent denies the review, not the merge. So only a denial in
 * front of the phrase counts.
 */
function isDenied({ start }: Range, denials: readonly Range[]): boolean {
  return isMasked({ start, end: start + 1 }, denials);
}

function denialsBut(own: ReadonlySet<string>, searched: SearchedReturn): () => readonly Range[] {
  return own.size === 0 ? searched.denials : once(() => denialsIn(searched, own));
}

function denialsIn(
  { body, masks }: Pick<SearchedReturn, "body" | "masks">,
  own?: ReadonlySet<string>,
): readonly Range[] {
  return merged([...masks, ...deniedPlaces(body, own)]);
}

function withoutDenials(
  { start, end }: Range,
  { body }: SearchedReturn,
  own: ReadonlySet<string>,
): string {
  const line = body.slice(start, end);
  const denied = merged(deniedPlaces(line, own));
  const said = denied.map((place, index) => line.slice(denied[index - 1]?.end ?? 0, place.start));
  return [...said, line.slice(denied.at(-1)?.end ?? 0)].join(" ");
}

function hasWords(text: string, line: string): boolean {
  const tokens = contentTokens(text);
  const found = new Set(contentTokens(line));
  return tokens.filter((token) => found.has(token)).length / tokens.length >= OVERLAP_MIN;
}

function flagOf(decision: CanonDecision, quote: string, alternative: string): DriftFlag {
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
    const when = decidedAt === "" ? "" : ` (recorded ${decidedAt})`;
    return `May go against a recorded decision: this return names ${named}, which you rejected when you chose ${decided}${when}. A text match, not a verdict.`;
  }
  const recorded = decidedAt === "" ? "" : `, recorded ${decidedAt}`;
  return `Mentions something you listed under Don't do: this return names ${named} (from ${decided}${recorded}). It may say it did it or that it didn't — a text match, not a verdict.`;
}

// The return, prepared once for all decisions

interface Range {
  start: number;
  end: number;
}

interface SearchedReturn {
  body: string;
  normalized: string;
  /** The positions in the original text. Computed only when something is found. */
  places: () => Uint32Array;
  lines: readonly Range[];
  /** For each word of an alternative, the lines that contain it. */
  linesByToken: ReadonlyMap<string, readonly number[]>;
  /** Places to ignore: quotations, and discussions of alternatives. */
  masks: readonly Range[];
  /** The same places, plus what the agent says that it didn't do. */
  denials: () => readonly Range[];
}

function readReturn(body: string, sought: readonly Sought[]): SearchedReturn {
  const lines = lineRanges(body);
  const wanted = new Set(sought.flatMap(({ alternatives }) => alternatives.flatMap(contentTokens)));
  const linesByToken = new Map<string, number[]>();
  for (const [index, { start, end }] of lines.entries()) {
    for (const token of contentTokens(body.slice(start, end))) {
      if (!wanted.has(token)) continue;
      addTo(linesByToken, token, index);
    }
  }
  const quoted = lines.filter(({ start, end }) => /^\s*>/.test(body.slice(start, end)));
  const discussions = [...body.matchAll(/considered alternatives|chosen over/gi)].map((match) =>
    widened(body, match.index, match.index + match[0].length),
  );
  const masks = merged([...quoted, ...discussions]);
  const places = once(() => placesInOriginal(body));
  const denials = once(() => denialsIn({ body, masks }));
  return { body, normalized: normalizeForMatch(body), places, lines, linesByToken, masks, denials };
}

function once<Result>(make: () => Result): () => Result {
  let made: { result: Result } | undefined;
  return () => {
    made ??= { result: make() };
    return made.result;
  };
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

/**
 * If a return repeats a decision's own words, it is discussing the decision, so the text around
 * them is ignored.
 */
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

/** Sorted and without overlaps, which a binary search needs. */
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

// Searching for one alternative

/** Returns the words of the return that contain the phrase. */
function findPhrase(
  text: string,
  searched: SearchedReturn,
  isApart: (place: Range) => boolean,
): string | undefined {
  const phrase = normalizeForMatch(text);
  if (!isPhrase(phrase)) return undefined;
  for (const found of occurrences(phrase, searched)) {
    if (isApart(found)) continue;
    return searched.body.slice(found.start, found.end).slice(0, QUOTE_MAX_CHARS);
  }
  return undefined;
}

/** Returns the line that contains the same words in another order or form. */
function findWords(
  text: string,
  searched: SearchedReturn,
  isIgnored: (line: Range) => boolean,
): string | undefined {
  const tokens = contentTokens(text);
  if (!isDistinct(tokens)) return undefined;
  const line = bestLine(tokens, searched, isIgnored);
  return line && searched.body.slice(line.start, line.end).trim().slice(0, QUOTE_MAX_CHARS);
}

/** Finds the phrase in the original text. The places may overlap. */
function* occurrences(phrase: string, { normalized, places }: SearchedReturn): Generator<Range> {
  if (phrase === "") return;
  for (let at = normalized.indexOf(phrase); at !== -1; at = normalized.indexOf(phrase, at + 1)) {
    const start = places()[at] ?? 0;
    yield { start, end: (places()[at + phrase.length - 1] ?? start) + 1 };
  }
}

/** The first line with the most matching words, if there are enough of them. */
function bestLine(
  tokens: readonly string[],
  { lines, linesByToken }: SearchedReturn,
  isIgnored: (line: Range) => boolean,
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
    if (isBetter && line && !isIgnored(line)) best = { index, count };
  }
  return best && lines[best.index];
}
