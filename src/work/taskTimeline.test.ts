/*
 * Checks which entries a timeline holds, in what order, and with which sources, times and actors.
 * Tests without steps rely on what the ledger row and the options tell. The test with steps also
 * matches runs to dispatches and goes on through the story, so it fixes both the order and the
 * wording.
 */
import { expect, test } from "vitest";
import type { TaskStep } from "../../common/board/taskSteps.js";
import type { RunRecord } from "../../common/runs/runs.js";
import { ledgerRowOf, standingAt } from "../lanes/testing/ledgerRows.js";
import { runRecord } from "../runs/testing/runRecord.js";
import { taskStorySentences } from "./taskStory.js";
import { taskTimeline } from "./taskTimeline.js";

test("names the source of each entry", () => {
  // Parked before anybody has started it.
  const parked = ledgerRowOf("TASK-1", { state: "DEFERRED", standing: standingAt("new") });
  const story = taskTimeline(parked, { request: " Sort it " });
  // The request stands alone: with no run and a standing of "new", no dispatch is assumed,
  // although the state has moved on.
  expect(story.map(({ provenance }) => provenance)).toEqual(["packet:objective"]);
  const done = ledgerRowOf("TASK-1", {
    state: "DONE",
    lastRun: runRecord("r"),
    burn: { tokens: 1200 },
  });
  const verify = { verified: true, checked: 9 };
  const entries = taskTimeline(done, { verify, acceptedWithOverride: true });
  // Spend and the check of the record go before the acceptance, not at the end. The dispatch takes
  // its source from the row's `chainTruth`, which is why it says RETURNED while the row's state is
  // DONE.
  expect(entries.map(({ provenance }) => provenance)).toEqual([
    "chain:state:RETURNED",
    "machine:liveness",
    "machine:burn",
    "chain:verify",
    "chain:accept_override",
  ]);
});

test("tells of each agent's part in the order of the record", () => {
  const row = ledgerRowOf("TASK-1", { state: "MERGED" });
  // All steps share one time, so the expected order can come only from their places in the list.
  const at = "2026-03-02T08:00:00Z";
  const sent = (agent: string, dispatchId: string) =>
    ({ kind: "dispatch", at, agent, dispatchId }) as const;
  const steps: TaskStep[] = [
    sent("codex", "d-1"),
    sent("claude", "d-2"),
    { kind: "note", at, to: "codex", text: "Keep it short." },
    { kind: "return", at, agent: "codex" },
    { kind: "changes", at, agent: "codex", reason: "Mend the form" },
    sent("codex", "d-3"),
    { kind: "return", at, agent: "codex" },
    { kind: "accept", at, agent: "codex" },
    { kind: "merge", at, agent: "codex" },
    { kind: "move", at, agent: "kimi" },
    { kind: "return", at, agent: "claude", isUnfinished: true, question: "Which way?" },
  ];
  // The clock was set back before each run.
  const run = (agent: string, dispatchId: string, changes: Partial<RunRecord> = {}) =>
    runRecord(dispatchId, { agent, dispatchId, startedAt: "2001-01-01T00:00:00Z", ...changes });
  // The agent "codex" has two dispatches, and the start times precede both, so only the dispatch
  // ids can pair these runs correctly.
  const runs = [
    run("codex", "d-3"),
    run("claude", "d-2", { status: "failed" }),
    run("codex", "d-1", { returnLane: "log-fallback" }),
  ];
  const told = taskStorySentences(taskTimeline(row, { steps, runs }));
  // The run of d-1 ended normally with a return lane, so it merges with the return into "ran and
  // returned". The run of d-3 has no return lane and is told separately, before a plain
  // "returned". The failed run of "claude" also gets its own sentence, and its later return
  // doesn't count as brought by that run.
  expect(told.map(({ sentence }) => sentence)).toEqual([
    "codex was put on the task.",
    "claude was put on the task.",
    "The run of claude failed.",
    'You wrote to codex: "Keep it short."',
    "codex ran and returned its work.",
    'You asked codex for changes: "Mend the form"',
    "codex was put on the task again.",
    "codex finished its run.",
    "codex returned its work.",
    "You accepted the work of codex ✓ — a receipt was minted.",
    "The work of codex was merged into your branch.",
    "You gave the task to kimi.",
    'claude returned its work unfinished: "Which way?"',
  ]);
});

test("gives each entry the time of its own event, or none", () => {
  const run = runRecord("r", {
    startedAt: "2026-03-02T09:01:00Z",
    endedAt: "2026-03-02T09:05:00Z",
  });
  const row = ledgerRowOf("TASK-1", { state: "AUDITED", lastRun: run, burn: { tokens: 7 } });
  const times = { last: "l", dispatched: "d", accepted: "a" };
  const entries = taskTimeline(row, { request: "Sort it", createdAt: "c", times });
  // The run shows its end rather than its start, and the spend has no time of its own. The time
  // "l" isn't used for any entry.
  expect(entries.map(({ at }) => at)).toEqual(["c", "d", run.endedAt, "", "a"]);
  const moved = taskTimeline(
    { ...row, ownerName: "Kimi" },
    { times: { last: "", dispatchedTo: "claude" } },
  );
  // `dispatchedTo` wins over the present owner "Kimi", and the run keeps its own agent. Spend and
  // acceptance carry no actor here.
  expect(moved.map((entry) => "actor" in entry && entry.actor)).toEqual([
    "claude",
    run.agent,
    false,
    false,
  ]);
});
