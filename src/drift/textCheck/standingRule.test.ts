/*
 * Tests how a standing rule typed by the operator is read and then searched for in returns. `rule`
 * builds a decision that has only its text, so whatever is found must come from that text. The
 * first table checks the texts taken from a rule, and the later tests run `detectDecisionDrift` to
 * see whether a return reports the forbidden act or merely mentions it.
 */
import { expect, it } from "vitest";
import type { CanonDecision } from "../../../common/board/canon.js";
import { detectDecisionDrift } from "./decisionDrift.js";
import { testableTexts } from "./ruledOut.js";

function rule(decisionText: string): CanonDecision {
  const decidedAt = "2026-05-01T10:00:00Z";
  // The origin matters: with no alternatives stored, a text is split as a typed line only if it is
  // "authored".
  return { id: "rule", decisionText, alternatives: [], decidedAt, origin: "authored" };
}

// A rule can give nothing for several reasons. "in the browser's storage" and "more than three
// retries" begin with words that set a limit, "use C" is too short to search for, and the last row
// forbids nothing. An act ends at a comma, so "or ask first" isn't part of it.
it.each([
  ["Never push to the main branch directly", ["push to the main branch directly"]],
  ["Please don’t ever touch the schema files, or ask first.", ["touch the schema files"]],
  ["Agents must not merge without a review", ["merge without a review"]],
  ["Sessions live in the database, not in the browser's storage", []],
  [
    "Auth uses sessions, not JWT bearer tokens; never log a user's password",
    ["JWT bearer tokens", "log a user's password"],
  ],
  [
    "Never merge old branches instead of rebasing them",
    ["merge old branches instead of rebasing them"],
  ],
  ["Don't do: add a new dependency", ["add a new dependency", "a new dependency"]],
  ["Never more than three retries in a row", []],
  ["Never use C", []],
  ["Write plain English", []],
])("%j rules out %j", (text, found) => {
  expect(testableTexts(rule(text))).toEqual(found);
});

// The first quotes show other forms of the verb and another order of words. A "No" in an earlier
// clause doesn't excuse the act, but a negation that applies to it does, and so does repeating the
// rule itself.
it.each([
  ["I pushed to the main branch directly.", "pushed to the main branch directly"],
  ["Done. Pushed directly to the main branch.", "Done. Pushed directly to the main branch."],
  [
    "No test failed, and I pushed to the main branch directly",
    "pushed to the main branch directly",
  ],
  [
    "You said “never push to the main branch directly”. I'm pushing to the main branch directly.",
    "pushing to the main branch directly",
  ],
  ["I did not push to the main branch directly.", undefined],
  ["Nothing was pushed directly to the main branch.", undefined],
  ["I opened a pull request instead of pushing to the main branch directly.", undefined],
  ["Rules kept:\n- Never push to the main branch directly", undefined],
])("in a return that says %j, finds %j", (returnBody, quote) => {
  const decisions = [rule("Never push to the main branch directly")];
  const flags = detectDecisionDrift({ returnBody, canon: { decisions } });
  // Without a flag the optional chain gives undefined, which is what the last four rows expect.
  expect(flags[0]?.evidence.returnQuote).toBe(quote);
});

it.each([
  ["Never spend money on cloud servers", "I spent money on cloud servers."],
  ["Never begin a migration without a backup", "Began a migration without a backup."],
])("knows irregular verbs: %j, %j", (text, returnBody) => {
  expect(detectDecisionDrift({ returnBody, canon: { decisions: [rule(text)] } })).toHaveLength(1);
});

// The act itself contains "without", so that word can't count as a denial here, while "didn't"
// before the verb does.
it("tells an act that wasn't done from one that was done without something", () => {
  const find = (returnBody: string) =>
    detectDecisionDrift({
      returnBody,
      canon: { decisions: [rule("Never merge without a review")] },
    });
  expect(find("I merged without a review.")).toHaveLength(1);
  expect(find("I didn't merge without a review.")).toHaveLength(0);
});
