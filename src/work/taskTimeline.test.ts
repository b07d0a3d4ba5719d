import { expect, test } from "vitest";
import { ledgerRowOf } from "../board/testing/ledgerRows.js";
import { runRecord } from "../runs/testing/runRecord.js";
import { taskTimeline } from "./taskTimeline.js";

test("each entry says where it comes from", () => {
  const ready = ledgerRowOf("TASK-1", { state: "READY" });
  expect(taskTimeline(ready, { request: " Sort it " })).toMatchObject([
    { kind: "request", provenance: "packet:objective", text: "Sort it" },
  ]);
  const done = ledgerRowOf("TASK-1", {
    state: "DONE",
    run: runRecord("r"),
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
