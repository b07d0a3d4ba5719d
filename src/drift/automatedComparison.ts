/**
 * Lets a hosted model compare a return with all recorded decisions. A finding counts only if it
 * names a decision that was sent and quotes both texts exactly.
 */

import type { CanonDecision, ContinuityCanon } from "../../common/board/canon.js";
import { contentTokens } from "../../common/lib/contentTokens.js";
import { isJsonObject, isNonBlankText, membersOf } from "../../common/lib/json.js";
import { plainLine } from "../../common/lib/serviceWords.js";
import type { DriftFlag } from "./textCheck/decisionDrift.js";
import { DRIFT_FLAG_LIMIT } from "./textCheck/driftFlags.js";
import { clipQuote, isPhrase, normalizeForMatch } from "./textCheck/matchText.js";
import { rejectedDirections } from "./textCheck/ruledOut.js";

const DECISION_PROMPT_BUDGET_CHARS = 120_000;

interface DecisionPrompt {
  text: string;
  /** The decisions that fit into the request, the newest first. */
  sentDecisionIds: readonly string[];
  totalDecisions: number;
}

type Decisions = Pick<ContinuityCanon, "decisions" | "droppedDecisionCount">;

export function buildDecisionPrompt(
  { decisions, droppedDecisionCount }: Decisions,
  budget = DECISION_PROMPT_BUDGET_CHARS,
): DecisionPrompt {
  let text =
    "Recorded decisions for this project (the operator's own words, verbatim). Newest first.\n\n";
  const sentDecisionIds: string[] = [];
  for (const decision of decisions.toReversed()) {
    const block = decisionBlock(decision);
    if (text.length + block.length > budget) break;
    text += block;
    sentDecisionIds.push(decision.id);
  }
  // Removes the line feed after the last line.
  return {
    text: text.slice(0, -1),
    sentDecisionIds,
    totalDecisions: decisions.length + droppedDecisionCount,
  };
}

function decisionBlock(decision: CanonDecision): string {
  const { id, decidedAt, decisionText } = decision;
  const alternatives = rejectedDirections(decision);
  const rejected =
    alternatives.length > 0 ? `  Rejected alternatives: ${alternatives.join("; ")}\n` : "";
  return `Decision ${id} (recorded ${decidedAt}):\n  Chosen: ${decisionText}\n${rejected}\n`;
}

interface ComparisonFindings {
  flags: readonly DriftFlag[];
  /** How many findings had no such quotes. They don't count, but they aren't "no conflict" either. */
  unproven: number;
}

/**
 * Returns only those findings of the model whose quotes really are in the texts. Null if the answer
 * can't be read, which doesn't mean that nothing was found.
 */
export function validateComparisonFlags(comparison: {
  /** The model's answer. */
  raw: string;
  canon: Pick<ContinuityCanon, "decisions">;
  sentDecisionIds: readonly string[];
  /** The text that was compared. */
  returnBody: string;
}): ComparisonFindings | null {
  const { raw, canon, sentDecisionIds, returnBody } = comparison;
  const answer = parseComparisonAnswer(raw);
  if (!answer) return null;
  const flags = new Map<string, DriftFlag>();
  let unproven = 0;
  for (const item of answer) {
    if (flags.size === DRIFT_FLAG_LIMIT) break;
    const { decisionRef, decisionQuote, returnQuote } = membersOf(item);
    if (typeof decisionRef === "string" && flags.has(decisionRef)) continue;
    const decision = canon.decisions.find(({ id }) => id === decisionRef);
    const flag =
      decision && sentDecisionIds.includes(decision.id)
        ? checkedFlag(decision, decisionQuote, returnQuote, returnBody)
        : drop("decisionRef does not resolve to a sent decision");
    if (flag) flags.set(flag.contradictedDecisionId, flag);
    else unproven += 1;
  }
  return { flags: [...flags.values()], unproven };
}

function checkedFlag(
  decision: CanonDecision,
  decisionQuote: unknown,
  returnQuote: unknown,
  returnBody: string,
): DriftFlag | undefined {
  if (!isNonBlankText(decisionQuote)) return drop("missing decisionQuote");
  if (isTrivialQuote(decisionQuote)) {
    return drop("decisionQuote is too trivial to evidence a contradiction");
  }
  const { id, decisionText, decidedAt, verifyUrl, alternatives } = decision;
  const isChosen = decisionText.includes(decisionQuote);
  const alternative = alternatives.find((text) => text.includes(decisionQuote));
  if (!isChosen && alternative === undefined) {
    return drop("decisionQuote is not a verbatim quote of the recorded decision");
  }
  if (!isNonBlankText(returnQuote) || !returnBody.includes(returnQuote)) {
    return drop("returnQuote is not a verbatim quote of the return");
  }
  if (isTrivialQuote(returnQuote)) {
    return drop("returnQuote is too trivial to evidence a contradiction");
  }
  return {
    contradictedDecisionId: id,
    decisionText,
    recordedAt: decidedAt,
    ...(verifyUrl && { verifyUrl }),
    evidence: {
      ...(!isChosen && alternative !== undefined && { matchedAlternative: alternative }),
      decisionQuote,
      returnQuote,
    },
    explanation: `Automated comparison (advisory): this return appears to contradict recorded decision '${clipQuote(decisionText)}' (recorded ${decidedAt}) — it proposes '${clipQuote(plainLine(returnQuote))}' against '${clipQuote(decisionQuote)}'.`,
    source: "automated-comparison",
  };
}

function isTrivialQuote(text: string): boolean {
  return !isPhrase(normalizeForMatch(text)) || contentTokens(text).length < 2;
}

function drop(why: string): undefined {
  console.warn(`[drift-compare] dropped item: ${why}`);
}

function parseComparisonAnswer(raw: string): readonly unknown[] | undefined {
  const fenced = /```(?:json)?[^\S\n]*\n([\s\S]*?)```/i;
  const answer = parseJson(raw) ?? parseJson(fenced.exec(raw)?.[1] ?? "");
  if (isJsonObject(answer?.value) && Array.isArray(answer.value.contradictions)) {
    return answer.value.contradictions;
  }
  return undefined;
}

function parseJson(text: string): { value: unknown } | undefined {
  try {
    return { value: JSON.parse(text) };
  } catch {
    return undefined;
  }
}

/**
 * Joins the findings of the local check and of the model. If both found the same decision, the
 * local one is kept.
 */
export function mergeDriftFlags(
  local: readonly DriftFlag[],
  automated: readonly DriftFlag[],
): DriftFlag[] {
  const known = new Set(local.map((flag) => flag.contradictedDecisionId));
  return [...local, ...automated.filter((flag) => !known.has(flag.contradictedDecisionId))];
}
