/*
 * Checks two pure helpers: how an observed lane is translated into a gap between record and run,
 * and when a missing run may be taken as proof that there is none.
 */
import { expect, test } from "vitest";
import { runRecord } from "../../runs/testing/runRecord.js";
import type { LaneObservation } from "./ledgerRow.js";
import { runForTask, truthGapOf } from "./whoseMove.js";

const queued = runRecord("a", { status: "queued" });

test.each<[Partial<LaneObservation>, string]>([
  [{ attention: "died-silently" }, "died_silently"],
  [{ attention: "agent-quiet" }, "unobserved"],
  [{ attention: "run-unknown" }, "unobserved"],
  [{ attention: "state-conflict" }, "drifted"],
  [{ agentReportDecides: true }, "unobserved"],
  [{}, "aligned"],
])("finds out whether record and run agree for %o", (facts, gap) => {
  // The defaults describe a lane with nothing to report, so each case shows the effect of the one
  // field it sets.
  const lane = { attention: null, conflict: null, agentReportDecides: false, ...facts };
  expect(truthGapOf(lane)).toBe(gap);
});

test("concludes that a task has no run only from a complete list", () => {
  const runs = new Map([["TASK-1", [queued]]]);
  expect(runForTask("TASK-1", runs, false)).toBe(queued);
  expect(runForTask("TASK-2", runs, true)).toBeNull();
  // Null would claim that the task has no run, which neither a partial list nor an absent one can
  // support.
  expect(runForTask("TASK-2", runs, false)).toBeUndefined();
  expect(runForTask("TASK-2", undefined, true)).toBeUndefined();
});
