/*
 * Checks how `crewStatusSummary` counts agents and which return states count as finished work.
 */
import { expect, test } from "vitest";
import { crewStatusSummary } from "./crewSummary.js";

/**
 * Leaves `returnState` out instead of setting it to undefined.
 */
const lane = (status: "returned" | "opened", returnState?: string) => ({
  id: "codex",
  status,
  ...(returnState !== undefined && { returnState }),
});

// Case, spaces and hyphens must not matter: "review ready" is looked up as "REVIEW_READY".
test.each([
  ["", true],
  ["review ready", true],
  ["Audited-Mergeable", true],
  ["RETURNED_UNREVIEWED", false],
  ["BLOCKED", false],
])("treats a return that says %j as finished work: %s", (returnState, clean) => {
  const summary = crewStatusSummary({ crewStatus: [lane("returned", returnState)] });
  expect([summary.hasAllReturns, summary.hasBlockedReturns]).toEqual([clean, !clean]);
});

test("counts an agent for every step it has completed", () => {
  // A returned agent was also sent and opened, so it adds to all three counts.
  expect(crewStatusSummary({ crewStatus: [lane("returned"), lane("opened")] })).toMatchObject({
    selected: 2,
    sent: 2,
    opened: 2,
    returned: 1,
    hasAllReturns: false,
  });
  expect(crewStatusSummary({ agents: ["codex"] })).toMatchObject({ selected: 1, sent: 0 });
  // An empty crew must not pass as one whose work is complete.
  expect(crewStatusSummary({}).hasAllReturns).toBe(false);
});
