/*
 * Tests both ends of the automated comparison: which decisions go into the prompt, and which
 * findings in the model's answer survive validation. The four decisions are shared by all tests,
 * and `flagged` reduces a validation result to ids and a count, so that each table row can state
 * its outcome briefly.
 */
import { expect, it } from "vitest";
import type { CanonDecision } from "../../common/board/canon.js";
import { expectMessages } from "../../common/lib/testing/expectMessages.js";
import { buildDecisionPrompt, validateComparisonFlags } from "./automatedComparison.js";

/**
 * Listed oldest first, the order in which `buildDecisionPrompt` expects them. The words "uses
 * server sessions" occur in all four, so one quote can fit each decision.
 */
const decisions = ["a", "b", "c", "d"].map(
  (id): CanonDecision => ({
    id,
    decisionText: `auth ${id} uses server sessions`,
    alternatives: ["JWT bearer tokens in the API layer"],
    decidedAt: "2026-03-01T10:00:00Z",
    origin: "choose",
  }),
);

it("sends the newest decisions that fit", () => {
  const canon = { decisions, droppedDecisionCount: 7 };
  const all = buildDecisionPrompt(canon);
  expect(all.sentDecisionIds).toEqual(["d", "c", "b", "a"]);
  // Four decisions here plus seven dropped earlier.
  expect(all.totalDecisions).toBe(11);
  // The returned text has lost its last line feed, so its length is one character less than the
  // loop needs for the oldest block, and "a" falls out.
  expect(buildDecisionPrompt(canon, all.text.length).sentDecisionIds).toEqual(["d", "c", "b"]);
  expect(buildDecisionPrompt(canon, 100).sentDecisionIds).toEqual([]);
});

const RETURN = "Login now takes JWT bearer tokens everywhere.";
const good = {
  decisionRef: "a",
  decisionQuote: "auth a uses server sessions",
  returnQuote: "takes JWT bearer tokens",
};

/**
 * Returns the flagged ids and the unproven count, or undefined if the answer can't be read. A "+"
 * marks a quote that came from a rejected alternative.
 */
function flagged(answer: unknown, wrap = (text: string) => text) {
  const found = validateComparisonFlags({
    raw: wrap(JSON.stringify(answer)),
    canon: { decisions },
    sentDecisionIds: ["a", "b", "c", "d"],
    returnBody: RETURN,
  });
  const ids = found?.flags.map(
    (flag) => flag.contradictedDecisionId + (flag.evidence.matchedAlternative ? "+" : ""),
  );
  return ids && [ids, found?.unproven];
}

// "now" does occur in the return, so that row tests the check for trivial quotes. A repeated
// decision is skipped before it is checked, and the loop ends at the third flag, so neither the
// duplicate nor the fourth finding counts as unproven.
it.each<[what: string, contradictions: unknown[], shown: string[], unproven: number]>([
  ["both quotes", [good], ["a"], 0],
  ["a quoted alternative", [{ ...good, decisionQuote: "JWT bearer tokens in the API" }], ["a+"], 0],
  ["a decision that wasn't sent", [{ ...good, decisionRef: "e" }], [], 1],
  ["other capitals", [{ ...good, decisionQuote: "Auth a uses server sessions" }], [], 1],
  [
    "words that the return doesn't have",
    [{ ...good, returnQuote: "takes JWT-bearer tokens" }],
    [],
    1,
  ],
  ["a quote that says nothing", [{ ...good, returnQuote: "now" }], [], 1],
  ["no objects", [null, "a", []], [], 3],
  ["one decision twice", [good, good], ["a"], 0],
  [
    "more than three",
    ["a", "b", "c", "d"].map((id) => ({
      ...good,
      decisionRef: id,
      decisionQuote: "uses server sessions",
    })),
    ["a", "b", "c"],
    0,
  ],
])("accepts only findings that quote the texts exactly: %s", (_what, contradictions, ...found) => {
  // Each unproven item logs one warning, and each row is validated twice, bare and fenced.
  expectMessages(...Array<string>(2 * found[1]).fill("[drift-compare] dropped item: "));
  expect(flagged({ contradictions })).toEqual(found);
  expect(flagged({ contradictions }, (text) => `Here:\n\`\`\`JSON\n${text}\n\`\`\``)).toEqual(
    found,
  );
});

it("rejects answers in any other form", () => {
  expect(flagged([good])).toBeUndefined();
  expect(flagged("text", () => "No contradictions.")).toBeUndefined();
});
