/*
 * Checks the catalogue of guard rules and the warnings derived from it, using the shipped entries
 * instead of made-up ones. A change to a text, an id or a group's place can therefore fail here.
 */
import { expect, it } from "vitest";
import {
  GUARD_FIXED,
  GUARD_RULE_GROUPS,
  GUARD_RULES,
  guardRuleSpec,
  OFF_MEANS_DEFAULT,
  offMeansFor,
} from "./guardRuleControls.js";

it("the warning about a rule that is switched off depends on the other settings", () => {
  const shipped = guardRuleSpec("record.rewrite")?.offMeans;
  expect(offMeansFor("record.rewrite")).toBe(shipped);
  expect(offMeansFor("record.rewrite", () => "deny")).toBe(shipped);
  expect(offMeansFor("record.rewrite", () => "ask")).toMatch(/Writing guard\.json still asks you/);
  expect(offMeansFor("guard.controls", (id) => (id === "record.rewrite" ? "off" : undefined))).toBe(
    "Agents can then change these guard settings themselves, including switching any rule off.",
  );
  // The first has no text of its own, the second is a fixed answer, and the third is a name that
  // every plain object inherits. All three end at the default.
  for (const id of ["git.reset_hard", "guard.error", "constructor"]) {
    expect(offMeansFor(id, () => "off")).toBe(OFF_MEANS_DEFAULT);
  }
});

it("names each rule once, in a group that is shown", () => {
  const ids = [...GUARD_RULES, ...GUARD_FIXED].map(({ id }) => id);
  // 26 rules of the catalogue and 2 fixed answers. Adding a rule means raising this number.
  expect(new Set(ids).size).toBe(28);
  const groups = GUARD_RULES.map(({ group }) => group);
  // A set keeps the order of first appearance, so this also fails when a group has no rule or its
  // rules come in a different order from the headings.
  expect([...new Set(groups)]).toEqual(GUARD_RULE_GROUPS.map(({ id }) => id));
});
