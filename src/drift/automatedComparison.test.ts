import { beforeEach, expect, it, vi } from "vitest";
import type { CanonDecision } from "../../common/board/canon.js";
import { buildDecisionPrompt, validateComparisonFlags } from "./automatedComparison.js";

beforeEach(() => void vi.spyOn(console, "warn").mockImplementation(() => {}));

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
  expect(all.totalDecisions).toBe(11);
  expect(buildDecisionPrompt(canon, all.text.length).sentDecisionIds).toEqual(["d", "c", "b"]);
  expect(buildDecisionPrompt(canon, 100).sentDecisionIds).toEqual([]);
});

const RETURN = "Login now takes JWT bearer tokens everywhere.";
const good = {
  decisionRef: "a",
  decisionQuote: "auth a uses server sessions",
  returnQuote: "takes JWT bearer tokens",
};

function flagged(answer: unknown, wrap = (text: string) => text): string[] | undefined {
  return validateComparisonFlags({
    raw: wrap(JSON.stringify(answer)),
    canon: { decisions },
    sentDecisionIds: ["a", "b", "c", "d"],
    returnBody: RETURN,
  })?.map((flag) => flag.contradictedDecisionId + (flag.evidence.matchedAlternative ? "+" : ""));
}

it.each([
  ["both quotes", [good], ["a"]],
  ["a quoted alternative", [{ ...good, decisionQuote: "JWT bearer tokens in the API" }], ["a+"]],
  ["a decision that wasn't sent", [{ ...good, decisionRef: "e" }], []],
  ["other capitals", [{ ...good, decisionQuote: "Auth a uses server sessions" }], []],
  ["words that the return doesn't have", [{ ...good, returnQuote: "takes JWT-bearer tokens" }], []],
  ["a quote that says nothing", [{ ...good, returnQuote: "now" }], []],
  ["no objects", [null, "a", []], []],
  ["one decision twice", [good, good], ["a"]],
  [
    "more than three",
    ["a", "b", "c", "d"].map((id) => ({
      ...good,
      decisionRef: id,
      decisionQuote: "uses server sessions",
    })),
    ["a", "b", "c"],
  ],
])("accepts only findings that quote the texts exactly: %s", (_what, contradictions, ids) => {
  expect(flagged({ contradictions })).toEqual(ids);
  expect(flagged({ contradictions }, (text) => `Here:\n\`\`\`JSON\n${text}\n\`\`\``)).toEqual(ids);
});

it("rejects answers in any other form", () => {
  expect(flagged([good])).toBeUndefined();
  expect(flagged("text", () => "No contradictions.")).toBeUndefined();
});
