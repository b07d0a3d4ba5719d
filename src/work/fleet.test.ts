/*
 * Tests the sentences and the calm line that come out of ledger rows, reminders and referee
 * verdicts. `summaryOf` sends them through `fleetRows` and then `fleetSummary`, as the second
 * relies on the order that the first creates. Some inputs are unsorted and spell an agent in
 * different ways, so sorting and matching are covered too.
 */
import { expect, test } from "vitest";
import type { AutoRefereeVerdict } from "../../common/board/opsSnapshot.js";
import type { RunRecord } from "../../common/runs/runs.js";
import { dashSlug } from "../agents/assignee.js";
import type { LedgerRow } from "../lanes/ledger/ledgerRow.js";
import { ledgerRowOf, standingAt } from "../lanes/testing/ledgerRows.js";
import { runRecord } from "../runs/testing/runRecord.js";
import { fleetRows, fleetSummary } from "./fleet.js";

const verdict = (taskId: string, at: string, contradictionCount: number): AutoRefereeVerdict => ({
  agent: "codex",
  taskId,
  signalId: at,
  outcome: contradictionCount > 0 ? "confirmed" : "no_contradiction",
  contradictionCount,
  decisionIds: [],
  refereeVendor: null,
  at,
});

/**
 * `facts` is spread last, so what a test passes replaces the empty lists.
 */
const summaryOf = (lanes: readonly LedgerRow[], facts = {}) =>
  fleetSummary(
    fleetRows({ lanes, autoRegrounds: [], autoReferees: [], normalizeAgent: dashSlug, ...facts }),
  );

test("says what needs attention, and links to the first task of each kind", () => {
  // TASK-3 precedes TASK-2 here, but rows with the same gap are sorted by task id, so the link
  // goes to TASK-2. TASK-4 has drifted but is set aside, and adds no sentence.
  const lanes = [
    ledgerRowOf("TASK-3", { truthGap: "died_silently" }),
    ledgerRowOf("TASK-2", { truthGap: "died_silently", owner: "Claude Code" }),
    ledgerRowOf("TASK-1", { truthGap: "unobserved", owner: "claude-code" }),
    ledgerRowOf("TASK-4", { state: "DEFERRED", truthGap: "drifted" }),
  ];
  const { sentences, calm } = summaryOf(lanes, {
    autoRegrounds: [
      { taskId: "TASK-2", agent: "claude code", regroundedDecisionId: "d", chainPosition: 3 },
    ],
    autoReferees: [
      verdict("TASK-1", "2026-03-02T10:00:00Z", 1),
      { ...verdict("TASK-1", "2026-03-02T11:00:00Z", 0), agent: "claude" },
      verdict("TASK-3", "2026-03-02T11:00:00Z", 0),
      verdict("TASK-3", "2026-03-02T10:00:00Z", 2),
    ],
  });
  // The clean verdict on TASK-1 is from another agent, so it doesn't replace the one from codex.
  // For TASK-3 the clean verdict of 11:00 beats the one of 10:00, although that comes later in the
  // list. This leaves one contradiction.
  expect(sentences.map(({ text, firstTaskId }) => [text, firstTaskId])).toEqual([
    ["2 runs stopped without a return", "TASK-2"],
    ["1 return contradicts a recorded decision — referee", "TASK-1"],
    ["1 run reminded of a decision — a return may have gone against it, local check", "TASK-2"],
  ]);
  expect(calm).toBe("0 aligned · 1 unobserved");
});

test("calls only what contradicts the record out of sync, not a run that brought nothing back", () => {
  const after = (run: Partial<RunRecord>) => ({
    truthGap: "drifted" as const,
    standing: standingAt("ended"),
    run: runRecord("a", run),
  });
  // The first two runs ended with nothing brought back. TASK-3 has a `returnProblem`, which counts
  // as a return, so it joins TASK-4 as out of sync.
  const { sentences } = summaryOf([
    ledgerRowOf("TASK-1", after({ status: "failed", exitCode: 1 })),
    ledgerRowOf("TASK-2", after({ status: "exited", exitCode: 0 })),
    ledgerRowOf("TASK-3", after({ status: "exited", exitCode: 0, returnProblem: "disk full" })),
    ledgerRowOf("TASK-4", { truthGap: "drifted" }),
  ]);
  expect(sentences.map(({ text, tone }) => [text, tone])).toEqual([
    ["2 runs stopped without a return", "attention"],
    ["2 tasks out of sync with the record", "attention"],
  ]);
});

test("shows one line if nothing needs attention, and none without started tasks", () => {
  expect(summaryOf([ledgerRowOf("TASK-1")]).calm).toBe("Fleet on task — 1 aligned");
  // A task that hasn't started and one that is done are both left out of the total.
  expect(summaryOf([ledgerRowOf("TASK-1", { standing: standingAt("new") })]).totalLive).toBe(0);
  expect(summaryOf([ledgerRowOf("TASK-1", { state: "DONE" })]).totalLive).toBe(0);
});
