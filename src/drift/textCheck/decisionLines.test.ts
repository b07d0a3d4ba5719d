/*
 * Checks repeated loading of recorded decisions into a text field that is already partly filled.
 * Each call gets the text that the previous one returned, so the three loads depend on their
 * order.
 */
import { expect, it } from "vitest";
import { emptyContinuityCanon } from "../../project/canonChanges.js";
import { decisionLoadMessage, loadProjectDecisions } from "./decisionLines.js";

it("loads a project's decisions once, and says what it left out", () => {
  const decision = (id: number) => ({
    id: `d${id}`,
    decisionText: `Decision ${id}`,
    alternatives: [],
    decidedAt: "2026-03-01T10:00:00Z",
    origin: "choose" as const,
  });
  const decisions = Array.from({ length: 60 }, (_, id) => decision(id));
  const project = { canon: { ...emptyContinuityCanon("p"), decisions } };
  // 60 decisions meet a field that holds number 3 in lower case: 1 is listed, 50 are added and 9
  // remain.
  const first = loadProjectDecisions("decision 3\n", project);
  expect(decisionLoadMessage("Shop", first)).toBe(
    'Loaded 50 recorded decisions from "Shop". 1 already listed. 9 not loaded — one load adds at most 50.',
  );
  const second = loadProjectDecisions(first.text, project);
  // With nothing left to add, the text must come back unchanged.
  const third = loadProjectDecisions(second.text, project);
  expect(second.added).toBe(9);
  expect(third.text).toBe(second.text);
  expect(decisionLoadMessage("Shop", third)).toBe(
    'All 60 recorded decisions from "Shop" are already listed.',
  );
});
