/*
 * Tests how escalations are planned into referee jobs and how the day's count of automatic checks
 * is kept. The planning tests mostly go through `plan`, which reduces both resulting lists to
 * signal ids. The counting tests create their own day books, which meet only in localStorage under
 * one key, so storage is emptied before each test.
 */
import { beforeEach, expect, test, vi } from "vitest";
import type { DriftReaction } from "../driftReactions.js";
import { createRefereeDayBook } from "./refereeDailyLimit.js";
import { planRefereeJobs } from "./refereeJobs.js";

const escalation = (signalId: string, decisionId = "a", laneId = "codex"): DriftReaction => ({
  kind: "escalate",
  laneId,
  signalId,
  taskId: "TASK-1",
  flag: {
    contradictedDecisionId: decisionId,
    decisionText: `decision ${decisionId}`,
    recordedAt: "",
    evidence: { decisionQuote: "", returnQuote: "" },
    explanation: "",
    source: "deterministic",
  },
});
const plan = (escalations: DriftReaction[], changes: object = {}) => {
  const hasReferee = (laneId: string) => laneId !== "mystery";
  const asked = { escalations, alreadyRun: new Set<string>(), hasReferee };
  // `changes` is spread last, so a test replaces just the inputs it names.
  const { jobs, withoutReferee } = planRefereeJobs({ ...asked, ...changes });
  return [jobs, withoutReferee].map((all) => all.map(({ signalId }) => signalId));
};

test("covers all decisions of a return in one check", () => {
  // Return 1 comes up twice with return 2 in between. The jobs still keep the order of first
  // appearance, so 1 stays ahead of 2.
  const both = [escalation("1", "a"), escalation("2"), escalation("1", "b")];
  const { jobs } = planRefereeJobs({
    escalations: both,
    alreadyRun: new Set(),
    hasReferee: () => true,
  });
  expect(jobs[0]?.decisions.map(({ id }) => id)).toEqual(["a", "b"]);
  expect(plan(both)).toEqual([["1", "2"], []]);
});

test("doesn't count returns that were already checked or can't be", () => {
  const asked = [escalation("1"), escalation("2", "a", "mystery"), escalation("3")];
  expect(plan(asked, { alreadyRun: new Set(["1"]) })).toEqual([["3"], ["2"]]);
});

const KEY = "cv-auto-referee-daily";
const [monday, tuesday] = ["2026-03-02", "2026-03-03"];

beforeEach(() => localStorage.clear());

test("shares the daily count between windows, and refunds checks to the day they were booked on", () => {
  const [one, other] = [createRefereeDayBook(), createRefereeDayBook()];
  one.book(monday, 4);
  other.book(monday, other.spentOn(monday) + 2);
  // The first book's own count is still 4, but storage holds 4 + 2 = 6, and the higher number
  // wins.
  expect([one.spentOn(monday), one.spentOn(tuesday)]).toEqual([6, 0]);
  one.refund(monday, 1);
  expect(one.spentOn(monday)).toBe(5);
  one.refund(monday, 9);
  expect(one.spentOn(monday)).toBe(0);
  other.book(tuesday, 3);
  // Storage has moved on to Tuesday, so this refund must change nothing. Writing Monday's count
  // would erase Tuesday's 3.
  one.refund(monday, 1);
  expect(localStorage.getItem(KEY)).toBe('{"day":"2026-03-03","spent":3}');
});

test.each(["", "no JSON", '{"spent":3}', '{"day":"2026-03-02","spent":-3}'])(
  "ignores the invalid stored count %j",
  (stored) => {
    localStorage.setItem(KEY, stored);
    expect(createRefereeDayBook().spentOn(monday)).toBe(0);
  },
);

test("without storage a page counts its own checks", () => {
  vi.spyOn(Storage.prototype, "setItem").mockImplementation(() => {
    throw new Error("full");
  });
  const book = createRefereeDayBook();
  book.book(monday, 3);
  // The write fails, so the 3 can only come from the count the book holds in memory.
  expect(book.spentOn(monday)).toBe(3);
  vi.restoreAllMocks();
});
