/**
 * Reads decisions as people type them, such as "auth uses server sessions, not JWT bearer tokens".
 * What follows "not" was rejected, unless it only sets a limit, as in "not more than three times".
 */
import type { CanonDecision } from "../../../common/board/canon.js";
import { trimTrailing } from "../../lib/shortTexts.js";
import { dontDoAlternatives } from "./dontDo.js";

export const TYPED_DECISION_HELP =
  "The local check can only test a line that says what you ruled out. Add it after “, not” or “instead of” — for example “auth uses server sessions, not JWT bearer tokens”. What you ruled out needs a few words (at least 4 words or about 12 letters) to be matched safely.";

const DECISION_SEPARATOR =
  /(?:[,;]\s*(not)|(?<=\s)(instead\s+of)|(?<=\s)(rather\s+than))\s+(?=\S)/gi;
const ALTERNATIVE_SPLITTER =
  /,\s*n?or\s+(?:not\s+)?|,\s*(?:and\s+)?not\s+|(?<=\s)n?or\s+(?:not\s+)?|(?<=\s)and\s+not\s+/i;
const LIMIT_WORDS =
  /^(?:\d+|(?:only|just|merely|simply|solely|exclusively|more|less|fewer|greater|longer|shorter|later|earlier|sooner|higher|lower|over|under|above|below|exceeding|exceed|beyond|within|before|after|until|till|yet|always|every|each|all|any|at\s+least|at\s+most|up\s+to|even|ever|necessarily|much|many|most|least|too|so|as|to|for|in|on|during|while|when|if|unless|once|twice|past|one|two|three|four|five|six|seven|eight|nine|ten|several|multiple)\b)/i;

/** Matches the words before a forbidden act. */
const PROHIBITION_RE = /\b(?:never(?:\s+ever)?|don['’]?t(?:\s+ever)?|(?:do|must)\s+not)\s+(?=\S)/i;

/** One decision for each line that isn't empty. */
export function decisionsFromLines(
  lines: readonly string[],
  { parseRejected = false }: { parseRejected?: boolean } = {},
): CanonDecision[] {
  return lines.flatMap((text, index) => {
    const line = text.trim();
    if (line === "") return [];
    const dontDo = dontDoAlternatives(line);
    const said =
      dontDo.length === 0 && parseRejected
        ? splitTypedLine(line)
        : { decisionText: line, alternatives: dontDo };
    const origin = parseRejected ? "authored" : "acceptance";
    return { id: `typed-${index + 1}`, ...said, decidedAt: "", origin };
  });
}

/** "Never merge instead of rebasing" doesn't rule out rebasing, so a rule is split only before it. */
export function splitTypedLine(line: string): ReturnType<typeof splitDecisionAlternatives> {
  const forbidden = PROHIBITION_RE.exec(line);
  if (!forbidden) return splitDecisionAlternatives(line);
  const { alternatives } = splitDecisionAlternatives(line.slice(0, forbidden.index));
  return { decisionText: line, alternatives };
}

export function splitDecisionAlternatives(
  text: string,
): Pick<CanonDecision, "decisionText" | "alternatives"> {
  const line = text.trim();
  const whole = { decisionText: line, alternatives: [] };
  const split = splitAtSeparator(line);
  if (!split || startsWithLimit(split.rest)) return whole;
  const decisionText = trimTrailing(split.decision, ",;:");
  const pieces = split.rest
    .split(ALTERNATIVE_SPLITTER)
    .map((piece) => trimTrailing(piece, ".;,").trim())
    .filter((piece) => piece !== "" && !startsWithLimit(piece));
  if (decisionText === "" || pieces.length === 0) return whole;
  return { decisionText, alternatives: [...new Set(pieces)] };
}

/** Matches texts like "more than three times", which only set a limit. */
function startsWithLimit(text: string): boolean {
  return LIMIT_WORDS.test(text);
}

export function limitWord(line: string): string | undefined {
  const limit = LIMIT_WORDS.exec(splitAtSeparator(line)?.rest ?? "")?.[0];
  return limit?.replace(/\s+/g, " ");
}

export function separatorWord(line: string): string {
  return splitAtSeparator(line)?.separator ?? "not";
}

/** Splits at the first separator that has text before it. */
function splitAtSeparator(
  text: string,
): { decision: string; separator: string; rest: string } | undefined {
  const line = text.trim();
  for (const match of line.matchAll(DECISION_SEPARATOR)) {
    const decision = line.slice(0, match.index).trimEnd();
    if (decision === "") continue;
    const separator = (match[1] ?? match[2] ?? match[3] ?? "").toLowerCase().replace(/\s+/g, " ");
    return { decision, separator, rest: line.slice(match.index + match[0].length) };
  }
  return undefined;
}
