/*
 * Checks the sentences that tell an operator about a task: what is being watched, what has
 * happened, and where the task stands with the next step. Rows come from ledgerRowOf and are
 * varied by state, run and agent report. Each part goes through the functions that the sentences
 * depend on, so the story is built from a timeline, and the standing from the facts drawn from a
 * row.
 */
import { expect, test } from "vitest";
import type { StateRead } from "../../common/board/packet/states.js";
import type { RunStatus } from "../../common/runs/runs.js";
import type { LedgerRow } from "../lanes/ledger/ledgerRow.js";
import { ledgerRowOf } from "../lanes/testing/ledgerRows.js";
import type { VerifyState } from "../lanes/verifyState.js";
import { runRecord } from "../runs/testing/runRecord.js";
import { taskStorySentences } from "./taskStory.js";
import { taskTimeline } from "./taskTimeline.js";
import { taskWatchSummary, type WatchFacts } from "./taskWatch.js";
import { standingFactsOf, whereItStands } from "./whereItStands.js";

/**
 * A return that gives nothing to check: no scope result, no copy and no named files. Each case
 * changes only the facts it is about.
 */
const RETURNED: WatchFacts = {
  hasSignal: true,
  scope: null,
  hasCopy: false,
  namedFiles: 0,
  autoGate: { run: true },
  decisions: 0,
};
const asked = { run: false, text: "waits for your permission" } as const;

// The last number is the length of `notWatching`, which can be larger than what the sentence
// mentions. The task without a scope names one gap in its text but has 4 entries.
test.each<[string, Partial<WatchFacts>, string, notWatching: number]>([
  [
    "nothing returned",
    { hasSignal: false, autoGate: asked },
    "Not watching yet: nothing has been returned on this task.",
    3,
  ],
  [
    "a clean return",
    { scope: { kind: "clean" }, namedFiles: 2 },
    "Watching: file scope, other agents changing the same files, automatic referee.",
    0,
  ],
  [
    "neither workspace nor files",
    {},
    "Not watching: its return named no workspace and no files, so nothing can be checked automatically.",
    3,
  ],
  [
    "a known copy that nobody looked into",
    { hasCopy: true },
    "Not watching: file scope — its files haven’t been compared with the task’s scope.",
    3,
  ],
  [
    "a task without a scope",
    { scope: { kind: "undeclared" }, autoGate: asked, decisions: 1 },
    "Not watching: file scope — the task declares none.",
    4,
  ],
  ["nobody watches", { scope: { kind: "violation" }, autoGate: null }, "Watching: file scope.", 0],
])("what is watched: %s", (_case, facts, text, notWatching) => {
  const watch = taskWatchSummary({ ...RETURNED, ...facts });
  expect(watch.text).toBe(text);
  expect(watch.notWatching).toHaveLength(notWatching);
});

test("describes what happened, and leaves out unverified entries", () => {
  const row = ledgerRowOf("TASK-1", { state: "AUDITED", owner: "codex" });
  // The record is verified in both calls, and only the number of checked entries differs. With 0
  // the acceptance is told without a word about the record; with 1 the same sentence also says
  // that the record is intact.
  const story = (checked: number) =>
    taskStorySentences(taskTimeline(row, { request: "Sort", verify: { verified: true, checked } }));
  expect(story(0).map(({ sentence }) => sentence)).toEqual([
    'You asked for: "Sort"',
    "Codex was put on the task.",
    "Accepted by you ✓ — a receipt was minted.",
  ]);
  expect(story(1)[2]?.sentence).toContain("Record intact. Checked 1 entry on this board: ");
});

const withRun = (status: RunStatus) => ({ run: runRecord("r", { status }) });

test("judges a task's state by the most reliable facts", () => {
  // The age is a fraction on purpose: 59.6 seconds has to appear as "60s" in the last expectation.
  const working = { status: "working", at: "2026-03-02T10:00:00Z", ageSec: 59.6 } as const;
  // Keeps only what stands before the first dash. A sentence without a dash is kept whole, with
  // its full stop, which is why some expected texts end in one and others don't.
  const said = (state: StateRead, changes: Partial<LedgerRow> = {}, verified = true) => {
    const row = ledgerRowOf("TASK-1", { state, ...changes });
    const { stands, action } = whereItStands(standingFactsOf(row, verified));
    return [stands.split(" — ")[0], action];
  };
  // The row's state says blocked, but a run that is going on counts for more.
  expect(said("BLOCKED", withRun("running"))).toEqual([
    "An agent is working on this right now.",
    "watch",
  ]);
  expect(said("DEFERRED")).toEqual(["This task is parked", "none"]);
  expect(said("BLOCKED")).toEqual(["This is blocked", "unblock"]);
  expect(said("AUDITED")).toEqual(["Accepted ✓", "none"]);
  expect(said("AUDITED", { acceptedWithOverride: true })[0]).toBe("Accepted with an override");
  // Without the record, nothing proves that it was accepted.
  expect(said("AUDITED", {}, false)[0]).toBe("This needs your eyes");
  expect(said("RETURNED")).toEqual(["An agent says this is done", "review"]);
  // Splits at a comma as well as a dash, and takes the second piece, which is the clause about the
  // checks. It compares the button instead of the action, because the button is what changes with
  // the result of the checks.
  const checked = (verify: VerifyState) => {
    const facts = standingFactsOf(ledgerRowOf("TASK-1"), true, { verify });
    const { stands, button } = whereItStands(facts);
    return [stands.split(/ — |, /)[1], button];
  };
  expect(checked({ kind: "never_run" })).toEqual(["but nothing has been verified yet.", "checks"]);
  // The clause puts the failures before the total, so a `failCount` of 1 and a `checkCount` of 2
  // read "1 of 2".
  expect(checked({ kind: "failed", summary: "", failCount: 1, checkCount: 2 })).toEqual([
    "but 1 of 2 checks failed.",
    "changes",
  ]);
  expect(checked({ kind: "passed", checkCount: 2 })).toEqual(["and its checks passed.", "accept"]);
  expect(said("READY")).toEqual(["This is queued", "dispatch"]);
  expect(said("IN_PROGRESS")).toEqual(["This was started", "watch"]);
  // With the run explicitly undefined, the sentence ends after "started" and has no second clause,
  // so the full stop stays.
  expect(said("IN_PROGRESS", { run: undefined })).toEqual(["This was started.", "watch"]);
  // The state still says in progress, but the failed run decides and asks for the operator's
  // attention.
  expect(said("IN_PROGRESS", withRun("failed"))[0]).toBe("This needs your eyes");
  expect(said("IN_PROGRESS", withRun("unknown-after-quit"))[0]).toMatch(/ended isn’t known\.$/);
  // No run status is given here. The agent's own report supplies the sentence, which names the
  // agent as the source and gives the age of the report.
  expect(said("IN_PROGRESS", { whoseMove: "model", agentReport: working })[0]).toBe(
    "The agent reports it is working on this. Its last report was 60s ago.",
  );
});
