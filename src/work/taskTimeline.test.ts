import { expect, test } from "vitest";
import { ledgerRowOf } from "../lanes/testing/ledgerRows.js";
import { runRecord } from "../runs/testing/runRecord.js";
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
