/*
 * Checks which truth gap and run health follow from a lane observation and its run, when a task
 * counts as having no run, and what the copied dispatch command contains.
 */
import { expect, test } from "vitest";
import { runRecord } from "../../runs/testing/runRecord.js";
import type { LaneObservation, ObservedRun } from "./ledgerRow.js";
import { dispatchCliHint } from "./nextActionTexts.js";
import { runForTask, runHealthOf, truthGapOf } from "./whoseMove.js";

const queued = runRecord("a", { status: "queued" });

// The attention changes the health of one and the same run: record "a" is died_silently with
// died-silently, but exited with state-conflict.
test.each<[Partial<LaneObservation>, ObservedRun, string, string]>([
  [{ attention: "died-silently" }, runRecord("a"), "died_silently", "died_silently"],
  [{ attention: "agent-quiet" }, null, "unobserved", "never_ignited"],
  [{ attention: "state-conflict" }, runRecord("a"), "drifted", "exited"],
  [{ agentReportDecides: true }, undefined, "unobserved", "unobserved"],
  [{ alive: true }, runRecord("a", { status: "running" }), "aligned", "alive"],
  [{}, queued, "aligned", "queued"],
])("%o gives its gap and health", (facts, run, gap, health) => {
  const lane: LaneObservation = {
    run,
    alive: false,
    attention: null,
    conflict: null,
    agentReport: null,
    agentReportDecides: false,
    ...facts,
  };
  expect([truthGapOf(lane), runHealthOf(lane, run)]).toEqual([gap, health]);
});

test("only a whole list can say that a task has no run", () => {
  const runs = new Map([["TASK-1", queued]]);
  expect(runForTask("TASK-1", runs, false)).toBe(queued);
  expect(runForTask("TASK-2", runs, true)).toBeNull();
  // TASK-2 isn't in the map here either, but an incomplete list may have left its run out, so the
  // answer is undefined, not null.
  expect(runForTask("TASK-2", runs, false)).toBeUndefined();
  expect(runForTask("TASK-2", undefined, true)).toBeUndefined();
});

test("nothing but an agent's id gets into a command to copy", () => {
  expect(dispatchCliHint("TASK-1", "kimi", "execute")).toBe(
    'node tools/corvane-dispatch.mjs --board "<board>" --task TASK-1 --agent kimi --mode execute --wake',
  );
  // A text that isn't a valid agent id is replaced as a whole by codex, and the omitted mode
  // defaults to review.
  expect(dispatchCliHint("TASK-1", "kimi; rm -rf ~")).toContain("--agent codex --mode review");
});
