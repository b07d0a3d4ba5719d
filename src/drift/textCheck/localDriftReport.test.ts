/*
 * Checks the path from a typed line to a row of the report. Lines are first split into a decision
 * and what it rules out, then matched against a return's text. The expected labels, reasons and
 * summary show which lines conflict, which are merely mentioned and which couldn't be tested.
 */
import { expect, it } from "vitest";
import { localDriftReport } from "./localDriftReport.js";
import { decisionsFromLines, splitDecisionAlternatives } from "./typedDecisions.js";

// A null decision text means that the line stays whole and rules out nothing. That happens when
// the words after the separator begin with a limit ("more", "2"), or when nothing stands before
// the separator. Repeated alternatives are listed once, as in "b or b".
it.each([
  [
    "auth uses server sessions, not JWT bearer tokens",
    "auth uses server sessions",
    ["JWT bearer tokens"],
  ],
  ["use Postgres instead of MySQL, or SQLite.", "use Postgres", ["MySQL", "SQLite"]],
  ["use Go ;  NOT C and not Rust, nor not Zig", "use Go", ["C", "Rust", "Zig"]],
  ["a rather  than b or b", "a", ["b"]],
  ["retry the upload, not more than three times", null, []],
  ["cache in Redis rather than 2 local files", null, []],
  ["a socket instead of sockets, not solely", "a socket", ["sockets"]],
  [", not JWT", null, []],
  ["take nothing, nothing at all", null, []],
])("%j rules out its alternatives", (line, decisionText, alternatives) => {
  expect(splitDecisionAlternatives(line)).toEqual({
    decisionText: decisionText ?? line,
    alternatives,
  });
});

/**
 * Each line is parsed for what it rules out, as if an operator had typed it.
 */
function reportOn(returnBody: string, ...lines: string[]) {
  return localDriftReport({
    returnBody,
    decisions: decisionsFromLines(lines, { parseRejected: true }),
  });
}

it("names what a return brings back, and doesn't call a mere mention a conflict", () => {
  const { rows, summary, note } = reportOn(
    "Login now has JWT bearer tokens. I didn't add a new dependency to the build.",
    "auth uses server sessions, not JWT bearer tokens",
    "",
    "Don't do: add a new dependency to the build",
  );
  // The blank second line gives no decision but still uses up a number, so the third line is
  // "typed-3".
  expect(rows.map(({ decisionId, label, mention }) => [decisionId, label, mention])).toEqual([
    ["typed-1", "conflicts", undefined],
    ["typed-3", "not_established", true],
  ]);
  expect(rows[1]?.reason).toMatch(
    /^The return mentions “add a new dependency to the build”, which/,
  );
  expect(summary).toBe(
    "1 of 2 decisions may conflict with the return · the return names 1 Don’t do line — read what it says · 2 testable by the local check",
  );
  // Both decisions could be tested, so there is nothing to explain.
  expect(note).toBeNull();
});

// "Instead of" after "Never" introduces what should be done, so "rebasing them" in the return is
// no conflict. In the second line, the rule after the semicolon must not become part of the
// alternative, or "JWT bearer tokens" would no longer match.
it("doesn't take the end of a typed rule for what was ruled out", () => {
  const { rows } = reportOn(
    "I am rebasing them. The login uses JWT bearer tokens.",
    "Never merge old branches instead of rebasing them",
    "Auth uses sessions, not JWT bearer tokens; never log a password",
  );
  expect(rows.map(({ label }) => label)).toEqual(["not_established", "conflicts"]);
});

it("says why it could test nothing", () => {
  const { rows, note } = reportOn(
    "Done.",
    "retry the upload, not more than three times",
    "cache in Redis rather than 2 local files",
    "use Go, not C",
    "keep the log readable",
  );
  // The beginning of each reason is enough to tell the four cases apart: two limits, one
  // alternative that is too short, and one line that rules out nothing.
  expect(rows.map(({ reason }) => reason.slice(0, 54))).toEqual([
    "What follows “not” starts with “more”, which often set",
    "What follows “rather than” starts with “2”, which ofte",
    "What you ruled out (“C”) is too short for the text che",
    "This line doesn't say what you ruled out, so the local",
  ]);
  expect(note).toMatch(/^The local check couldn't test any of these decisions:/);
});
