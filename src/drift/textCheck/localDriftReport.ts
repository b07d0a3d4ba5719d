/**
 * Reports the result of the text check for each decision. If a decision couldn't be tested, the
 * report says why, because that doesn't mean it was respected.
 */
import type { CanonDecision } from "../../../common/board/canon.js";
import { countNoun } from "../../lib/shortTexts.js";
import { type DriftFlag, driftByDecision } from "./decisionDrift.js";
import { isTestableDontDo, stripDontDoPrefix } from "./dontDo.js";
import { isTestableDecision, ruledOutTexts } from "./ruledOut.js";
import { limitWord, separatorWord } from "./typedDecisions.js";

export const LOCAL_CHECK_HEADING = "Local check — text match against your recorded decisions.";
export const localCheckLabels = {
  conflicts: "May conflict",
  not_established: "Not established",
} as const;

/**
 * Holds one row per decision, in the order given, with the totals and texts derived from them.
 */
export interface LocalDriftReport {
  kind: "local";
  rows: readonly LocalDriftRow[];
  /**
   * Counts only rows labelled as conflicts. A mentioned "Don't do" line is counted in `mentions`
   * instead.
   */
  contradictions: number;
  /** How many "Don't do" lines the return mentions. */
  mentions: number;
  testable: number;
  summary: string;
  /**
   * Null if every decision could be tested, and also if there are none.
   */
  note: string | null;
}

export interface LocalDriftRow {
  decisionId: string;
  decisionText: string;
  /**
   * A mention has the label "not_established" too, so `mention` is needed to tell it from a row
   * without a match.
   */
  label: keyof typeof localCheckLabels;
  reason: string;
  flag?: DriftFlag;
  /**
   * The return mentions something listed under "Don't do". It may also say that it didn't do it.
   */
  mention?: true;
}

export function localDriftReport({
  returnBody,
  decisions,
}: {
  returnBody: string;
  decisions: readonly CanonDecision[];
}): LocalDriftReport {
  // Flags are looked up by decision id, so ids must be unique within the list. Otherwise two
  // decisions would share a finding.
  const flags = driftByDecision(returnBody, decisions);
  const rows = decisions.map((decision) => rowOf(decision, flags.get(decision.id)));
  const counts = {
    rows: rows.length,
    contradictions: rows.filter(({ label }) => label === "conflicts").length,
    mentions: rows.filter(({ mention }) => mention).length,
    testable: decisions.filter(isTestableDecision).length,
  };
  // `counts.rows` is a number. The list must come after the spread, so that it replaces that
  // number in the report.
  return { kind: "local", ...counts, rows, summary: summaryOf(counts), note: noteOf(counts) };
}

/**
 * Explains why none of what a decision rules out can be tested. The text is the beginning of a
 * sentence.
 */
export function whyNotTestable(decision: CanonDecision): string {
  // Call this only for a decision that rules something out and still isn't testable. With no
  // texts, the sentence would have empty brackets.
  const texts = ruledOutTexts(decision);
  const ruledOut = `What you ruled out (${quotedList(texts)})`;
  // If at least one text is long enough, length can't be the reason, so the other explanation
  // applies.
  return texts.some(isTestableDontDo)
    ? `${ruledOut} only says how the work went, which every return does`
    : `${ruledOut} is too short for the text check to match safely`;
}

/** The words of the return that matched. */
export function matchedText({ evidence }: DriftFlag): string {
  // The alternative is preferred because the messages quote it as what was ruled out. The quote
  // from the return stands in when there is none.
  return evidence.matchedAlternative ?? evidence.returnQuote;
}

/** Undefined for a decision that isn't a "Don't do" line. */
export function dontDoMentionText(decisionText: string, matched: string): string | undefined {
  // Also undefined when nothing follows the label, so such a line is treated like an ordinary
  // decision.
  const line = stripDontDoPrefix(decisionText);
  if (line === undefined) return undefined;
  // The match may be only part of the line. If "a new dependency to the build" matched, the full
  // "add a new dependency to the build" is quoted as well, so that the operator recognises the
  // entry.
  const from = matched === line ? "" : `, from “${line}”`;
  return `mentions “${matched}”${from}, which you listed under Don’t do. It may say it did it or that it didn’t — a text match, not a verdict; you decide.`;
}

/** Only for decisions that aren't "Don't do" lines. */
export function conflictText(flag: DriftFlag): string {
  // Like the mention text, this is a fragment without a subject. `rowOf` puts "The return" in
  // front.
  return `names "${matchedText(flag)}", which you rejected when you recorded this decision`;
}

function rowOf(decision: CanonDecision, flag: DriftFlag | undefined): LocalDriftRow {
  const { id: decisionId, decisionText } = decision;
  const row = { decisionId, decisionText };
  if (!flag) return { ...row, label: "not_established", reason: whyNotEstablished(decision) };
  const matched = matchedText(flag);
  const mention = dontDoMentionText(decisionText, matched);
  if (mention !== undefined) {
    const reason = `The return ${mention}`;
    return { ...row, label: "not_established", reason, flag, mention: true };
  }
  const reason = `The return ${conflictText(flag)}. A text match — you decide.`;
  return { ...row, label: "conflicts", reason, flag };
}

function whyNotEstablished(decision: CanonDecision): string {
  const { decisionText } = decision;
  const ruledOut = ruledOutTexts(decision);
  // The cases go from least to most testable: nothing ruled out, ruled out but not testable, and
  // tested without a match. `whyNotTestable` relies on this order, because it needs at least one
  // text to quote.
  if (ruledOut.length === 0) {
    // For "retry the upload, not more than three times", the limit is "more" and the separator
    // "not". Both are quoted, so the operator sees which word kept the line from being tested.
    const limit = limitWord(decisionText);
    return limit === undefined
      ? "This line doesn't say what you ruled out, so the local text check had nothing to test. Not established — which isn't the same as fine."
      : `What follows “${separatorWord(decisionText)}” starts with “${limit}”, which often sets a limit (like “not more than three times”) rather than naming something you ruled out. The local text check can't tell which you meant, so it didn't test this line. If you did rule something out, name it without that opening word. Not established — which isn't the same as fine.`;
  }
  if (!isTestableDecision(decision)) {
    return `${whyNotTestable(decision)}, so it had nothing to test. Spell it out in a few words — at least 4 words or about 12 letters.`;
  }
  const found =
    stripDontDoPrefix(decisionText) === undefined
      ? "The local text match found no rejected alternative re-proposed in the return. That is not confirmation — a referee can read further."
      : "The local text match didn’t find what you listed under Don’t do in the return’s words. Not confirmation — other wording isn’t caught; a referee can read further.";
  // One testable alternative is enough to get here, so the others may have gone untested. If "C"
  // stands beside a longer alternative, the reason names "C" as not tested.
  return found + tooShortNote(ruledOut.filter((text) => !isTestableDontDo(text)));
}

function quotedList(texts: readonly string[]): string {
  return texts.map((text) => `“${text}”`).join(", ");
}

/**
 * The result begins with a space because it is appended to a finished sentence.
 */
function tooShortNote(alternatives: readonly string[]): string {
  if (alternatives.length === 0) return "";
  return alternatives.length === 1
    ? ` ${quotedList(alternatives)} is too short to match safely, so it wasn't tested.`
    : ` ${quotedList(alternatives)} are too short to match safely, so they weren't tested.`;
}

/**
 * `rows` is the number of rows here, not the list that the report has under the same name.
 */
type Counts = Record<"rows" | "contradictions" | "mentions" | "testable", number>;

function summaryOf({ rows, contradictions, mentions, testable }: Counts): string {
  if (rows === 0) return "No decisions to check.";
  // Conflicts and testable decisions are stated even when they are zero. The part about mentions
  // becomes `false` at zero and is filtered out.
  const parts = [
    `${contradictions} of ${countNoun(rows, "decision")} may conflict with the return`,
    mentions > 0 && `the return names ${countNoun(mentions, "Don’t do line")} — read what it says`,
    `${testable} testable by the local check`,
  ];
  return parts.filter(Boolean).join(" · ");
}

function noteOf({ rows, testable }: Counts): string | null {
  // Comes first so that an empty list, where both numbers are 0, gets no note.
  if (testable === rows) return null;
  // With 4 decisions of which 1 is testable, the note speaks of "3 of 4 decisions". If none is
  // testable, the text below explains with an example how to word a line.
  if (testable > 0) {
    return `${rows - testable} of ${countNoun(rows, "decision")} couldn't be tested by the local check — they don't say what you ruled out in enough words (each row says why). Those rows are Not established, which isn't the same as fine.`;
  }
  const which = rows === 1 ? "this decision" : "any of these decisions";
  return `The local check couldn't test ${which}: a line has to say what you ruled out, in a few words — for example “auth uses server sessions, not JWT bearer tokens”. So every row below is Not established, which isn't the same as fine. Add what you ruled out and run it again, or use the referee, which reads the return without it.`;
}
