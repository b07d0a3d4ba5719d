import { expect, test } from "vitest";
import type { OpsSnapshot } from "../../common/board/opsSnapshot.js";
import { ledgerRowOf } from "../lanes/testing/ledgerRows.js";
import { runRecord } from "../runs/testing/runRecord.js";
import { taskStorySentences } from "./taskStory.js";
import { taskTimeline } from "./taskTimeline.js";

test("names the source of each entry", () => {
  const ready = ledgerRowOf("TASK-1", { state: "READY" });
  expect(taskTimeline(ready, { request: " Sort it " })).toMatchObject([
    { kind: "request", provenance: "packet:objective", text: "Sort it" },
  ]);
  const done = ledgerRowOf("TASK-1", {
    state: "DONE",
    lastRun: runRecord("r"),
    burn: { tokens: 1200 },
  });
  const verify = { verified: true, checked: 9 };
  const entries = taskTimeline(done, { verify, acceptedWithOverride: true });
  expect(entries.map(({ provenance }) => provenance)).toEqual([
    "chain:state:RETURNED",
    "machine:liveness",
    "machine:burn",
    "chain:verify",
    "chain:accept_override",
  ]);
});

test("tells of change requests and merges in the order of the record", () => {
  const taskId = "TASK-1";
  const row = ledgerRowOf(taskId, { state: "MERGED", lastRun: runRecord("r") });
  const lane = (agent: string, chainPosition: number) => ({ taskId, agent, chainPosition });
  const merge = { ...lane("codex", 9), at: "2026-03-02T08:00:00Z" };
  const record = {
    laneAssignments: [
      lane("codex", 5),
      lane("claude", 3),
    ] as unknown as OpsSnapshot["laneAssignments"],
    changeRequests: [
      { ...lane("codex", 4), reason: "Mend the form" },
      { ...lane("codex", 12), taskId: "TASK-2" },
    ],
    acceptedTasks: [lane("codex", 8)],
    promotions: [merge],
  };
  const told = (changes = {}) =>
    taskStorySentences(taskTimeline(row, { record: { ...record, ...changes } })).map(
      ({ sentence }) => sentence,
    );
  expect(told()).toEqual([
    "claude was put on the task.",
    'You asked codex for changes: "Mend the form"',
    "codex was put on the task again.",
    "codex finished its run.",
    "You accepted the work of codex ✓ — a receipt was minted.",
    "The work of codex was merged into your branch.",
  ]);
  const again = [{ ...lane("codex", 5), assignedAt: "2100-01-01T00:00:00Z" }];
  expect(told({ laneAssignments: again }).slice(0, 3)).toEqual([
    "codex finished its run.",
    'You asked codex for changes: "Mend the form"',
    "codex was put on the task again.",
  ]);
  // It was merged without an accept.
  expect(told({ acceptedTasks: [{ ...merge, byMerge: true }] })).toHaveLength(5);
});

test("gives each entry the time of its own event, or none", () => {
  const run = runRecord("r", {
    startedAt: "2026-03-02T09:01:00Z",
    endedAt: "2026-03-02T09:05:00Z",
  });
  const row = ledgerRowOf("TASK-1", { state: "AUDITED", lastRun: run, burn: { tokens: 7 } });
  const times = { last: "l", dispatched: "d", accepted: "a" };
  const entries = taskTimeline(row, { request: "Sort it", createdAt: "c", times });
  expect(entries.map(({ at }) => at)).toEqual(["c", "d", run.endedAt, "", "a"]);
  const moved = taskTimeline(
    { ...row, ownerName: "Kimi" },
    { times: { last: "", dispatchedTo: "claude" } },
  );
  expect(moved.map((entry) => "actor" in entry && entry.actor)).toEqual([
    "claude",
    run.agent,
    false,
    false,
  ]);
  const sentBack = { last: "", dispatched: "2026-03-02T10:00:00Z" };
  expect(taskTimeline(row, { times: sentBack }).map(({ kind }) => kind)).toEqual([
    "liveness",
    "dispatch",
    "measurement",
    "accept",
  ]);
});
