/*
 * Tests the wording and the status of the receipt's lines. A table covers decisions, referee and
 * same files, one check at a time, and a separate test covers the scope with notes parsed as in
 * real use.
 */
import { expect, test } from "vitest";
import { parseScopeVerdict } from "../../drift/scopeVerdict.js";
import { type CheckedFacts, type RefereeFacts, reviewCheckedReceipt } from "./reviewReceipt.js";

/**
 * 1 testable of 3 leads to the mixed wording, which counts the other 2 as not testable.
 */
const decisions = { total: 3, testable: 1, source: "recorded", reportFile: "unreadable" } as const;

/**
 * Named files and known repositories get past the early exits, so the two zeros lead to a real
 * result.
 */
const sameFiles = { named: 2, isReady: true, inSameRepository: 0, unconfirmed: 0 };

/**
 * The verdict wins over the paused gate, whose text shows only in the case that sets the verdict
 * to null.
 */
const referee: RefereeFacts = {
  autoGate: { run: false, text: "it is paused." },
  verdict: {
    outcome: "confirmed",
    refereeVendor: null,
    decisionIds: ["d"],
    at: "2026-03-02T10:00:00Z",
  },
};

test.each<[Partial<CheckedFacts>, status: string, text: string]>([
  [
    { decisions },
    "checked",
    "Recorded decisions: read 3, from your recorded decisions — 1 testable by the local text match, 2 not (they don’t say what was ruled out, or say it too briefly to match). The agent's report file couldn't be read, so only its signal was checked.",
  ],
  [
    { decisions: { ...decisions, total: 0, testable: 0 } },
    "not-checked",
    "Recorded decisions: none recorded, so nothing was checked against them.",
  ],
  [{ referee }, "checked", "Referee: a different vendor read 1 decision on 2026-03-02."],
  [{ referee: { ...referee, verdict: null } }, "not-checked", "Referee: not run — it is paused."],
  [
    { sameFiles },
    "checked",
    "Same files: no return of another open task in the same repository names a file of this one.",
  ],
  [
    { sameFiles: { ...sameFiles, inSameRepository: 1, unconfirmed: 2 } },
    "checked",
    "Same files: 1 other agent run in the same repository changed a file this return names; 2 more may overlap (repository not confirmed).",
  ],
  [
    { sameFiles: { ...sameFiles, isReady: false, inSameRepository: 1 } },
    "not-checked",
    "Same files: not checked yet — Ostrand is still reading which repository each run used.",
  ],
])("the receipt of %j", (facts, status, text) => {
  // The scope is a required fact, and null yields a line of its own. The filter removes it, so one
  // line has to remain for the check under test.
  const lines = reviewCheckedReceipt({ scope: null, ...facts });
  expect(lines.filter(({ key }) => key !== "scope")).toMatchObject([{ status, text }]);
});

test("doesn't call a scope checked if git couldn't read the changes", () => {
  // With nothing but the scope given, the first line is the scope's, or undefined if no file
  // changed.
  const lineFor = (note: string) => reviewCheckedReceipt({ scope: parseScopeVerdict(note) })[0];
  expect(lineFor("observed clean — 2 changed file(s)")).toMatchObject({ status: "checked" });
  expect(lineFor("observed 0 changed file(s) — packet declares no scope")).toBeUndefined();
  expect(lineFor("could not observe — gone")).toMatchObject({
    status: "not-checked",
    text: "File scope: not checked — the changed files couldn't be observed (gone).",
  });
});
