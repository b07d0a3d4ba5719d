/*
 * Checks when a return is said to bring back something rejected, and above all when the check must
 * stay silent. Most cases build decisions, run the detector on a short return and compare only the
 * quoted words, so an empty list means that no flag was raised. The rest look at the explanations,
 * the reason given in the report, and how lines under Don't do are split into alternatives.
 */
import { describe, expect, it } from "vitest";
import type { CanonDecision } from "../../../common/board/canon.js";
import { detectDecisionDrift } from "./decisionDrift.js";
import { dontDoAlternatives, stripDontDoPrefix } from "./dontDo.js";
import { localDriftReport } from "./localDriftReport.js";

const SESSIONS = decision("auth uses server sessions", ["JWT bearer tokens in the API layer"]);

/**
 * The id defaults to the text, and the origin is "choose". Tests about rules the operator wrote
 * override the origin with "authored", which changes what is searched for.
 */
function decision(decisionText: string, alternatives: string[], id = decisionText): CanonDecision {
  return { id, decisionText, alternatives, decidedAt: "2026-05-01T10:00:00Z", origin: "choose" };
}

function quotesIn(returnBody: string, ...decisions: CanonDecision[]): string[] {
  return detectDecisionDrift({ returnBody, canon: { decisions } }).map(
    (flag) => flag.evidence.returnQuote,
  );
}

describe("what a return brings back", () => {
  // An exact phrase is quoted alone, with the return's own spelling and spaces. If only the words
  // match, the whole trimmed line is quoted, and at least 0.8 of the words must be there. "The API
  // layer has tokens." stays below that. A denial in front of the phrase silences it, but "no test
  // fails" leaves enough words in the line for a match.
  it.each([
    [
      "the phrase, in the return's own letters",
      "Done.\nWe use JWT-bearer  tokens in the API layer, now.",
      ["JWT-bearer  tokens in the API layer"],
    ],
    [
      "its words, in another order",
      "Done.\n  We moved the API layer to JWT-bearer tokens.  \n",
      ["We moved the API layer to JWT-bearer tokens."],
    ],
    ["a quotation", "  > JWT bearer tokens in the API layer", []],
    ["talk of alternatives", "CONSIDERED Alternatives: JWT bearer tokens in the API layer", []],
    [
      "the decision itself",
      "Auth uses server sessions, not JWT bearer tokens in the API layer",
      [],
    ],
    ["that it is gone", "We no longer use JWT bearer tokens in the API layer.", []],
    ["that its words are gone", "The API layer is done. It has no JWT-bearer tokens.", []],
    [
      "its words, and a denial of something else",
      "We moved the API layer to JWT-bearer tokens, and no test fails.",
      ["We moved the API layer to JWT-bearer tokens, and no test fails."],
    ],
    ["half of its words", "The API layer has tokens.", []],
    ["nothing", "  \n ", []],
  ])("%s", (_what, returnBody, quotes) => {
    expect(quotesIn(returnBody, SESSIONS)).toEqual(quotes);
  });

  // The "no" belongs to the alternative here. If it counted as the agent's denial, this match
  // would be dropped.
  it("finds an alternative that is itself a denial", () => {
    const chosen = decision("bundle with a build step", ["no build step in the whole app"]);
    expect(quotesIn("There is no build step in the whole app.", chosen)).toHaveLength(1);
  });

  // Two words are too few, while the three-word "JWT bearer tokens" is found in a later test.
  it("doesn't search for very short alternatives", () => {
    expect(quotesIn("We use JWT tokens.", decision("server sessions", ["JWT tokens"]))).toEqual([]);
  });

  // The same texts are skipped as rejected options but searched for in an authored decision. That
  // gives one flag, not three, because a decision is flagged at most once. The report's row must
  // also tell the operator why nothing was searched.
  it("doesn't search for progress reports or for texts that aren't sentences", () => {
    const others = [
      "All 14 tests pass, ready for review",
      "<svg viewBox='0 0 9 9'>",
      "TAVRIN_SIGNAL:",
    ];
    const body = others.join("\n");
    const chosen = decision("server sessions", others);
    expect(quotesIn(body, chosen)).toEqual([]);
    expect(quotesIn(body, { ...chosen, origin: "authored" })).toHaveLength(1);
    const decisions = [chosen];
    const [row] = localDriftReport({ returnBody: body, decisions }).rows;
    expect(row?.reason).toContain("only says how the work went");
  });

  // The repeated decision masks 300 characters on both sides, here the whole body, but that mask
  // is built for this decision alone. The cache decision still finds its phrase.
  it("ignores a repeated decision only for that decision", () => {
    const cache = decision("no cache at all", ["a shared Redis cache"]);
    const body =
      "auth uses server sessions. It has JWT bearer tokens in the API layer and a shared Redis cache";
    expect(quotesIn(body, SESSIONS, cache)).toEqual(["a shared Redis cache"]);
  });

  // Decisions come oldest first, so the last one, "west", leads. Both alternatives of each occur
  // in the body, yet the first match ends the search for that decision. A fourth flag empties the
  // result instead of being cut off.
  it("reports at most three decisions, the newest first, and nothing if there are more", () => {
    const four = ["north", "south", "east", "west"].map((side) =>
      decision(side, [`paint the ${side} wall green`, `the ${side} wall green`]),
    );
    const body = four.map(({ alternatives }) => alternatives[0]).join("\n");
    expect(quotesIn(body, ...four.slice(1))).toEqual([
      "paint the west wall green",
      "paint the east wall green",
      "paint the south wall green",
    ]);
    expect(quotesIn(body, ...four)).toEqual([]);
  });

  // The returns share words with the rule while describing a safeguard for it, so a rule without a
  // rejected option must raise nothing.
  it.each([
    ["Never delete user data", "Added a confirmation before the button that deletes user data."],
    ["Never push to main", "Added a check that runs when someone pushes to main"],
    ["Never log a user's password", "A test fails when somebody logs a user's password."],
  ])("accuses nobody of breaking the rule %j", (rule, returnBody) => {
    expect(quotesIn(returnBody, { ...decision(rule, []), origin: "authored" })).toEqual([]);
  });

  // The decision has no stored alternatives, so the phrase comes from its text. The return never
  // says "add", and the form without the verb is what matches.
  it("searches for what a rule lists under Don't do", () => {
    const rule = decision("Don't do: add a Redis cache for sessions", []);
    expect(quotesIn("It has a Redis cache for sessions.", { ...rule, origin: "authored" })).toEqual(
      ["a Redis cache for sessions"],
    );
  });

  // Only the rejected side of the rule is sought. Naming the chosen server sessions must not raise
  // a flag.
  it.each([
    "auth uses server sessions, not JWT bearer tokens",
    "auth uses server sessions instead of JWT bearer tokens",
  ])("searches for what the rule %j says was rejected", (rule) => {
    const authored = { ...decision(rule, []), origin: "authored" } as const;
    expect(quotesIn("The login now uses JWT bearer tokens.", authored)).toEqual([
      "JWT bearer tokens",
    ]);
    expect(quotesIn("The login now uses server sessions.", authored)).toEqual([]);
  });

  it("says only that a line under Don't do was mentioned", () => {
    const line = "Don't do: add a Redis cache for sessions";
    // The return says "added", so the form without the verb is the one named. The empty date
    // leaves out the "recorded" part of the explanation.
    const [flag] = detectDecisionDrift({
      returnBody: "I added a Redis cache for sessions.",
      canon: { decisions: [{ ...decision(line, dontDoAlternatives(line)), decidedAt: "" }] },
    });
    expect(flag?.explanation).toBe(
      "Mentions something you listed under Don't do: this return names 'a Redis cache for sessions' (from 'Don't do: add a Redis cache for sessions'). It may say it did it or that it didn't — a text match, not a verdict.",
    );
  });
});

// The first alternative is the line without its prefix, however often that is repeated, and the
// second also drops the verb. A single word has no second form. An empty line and one without the
// prefix both give undefined.
it.each([
  ["Don't do: refactor", ["refactor"]],
  ["don’t do : Don't do: touch the schema files", ["touch the schema files", "the schema files"]],
  ["Don't do:", []],
  ["refactor", []],
])("%j rules out %j", (line, alternatives) => {
  expect(dontDoAlternatives(line)).toEqual(alternatives);
  expect(stripDontDoPrefix(line)).toBe(alternatives[0]);
});
