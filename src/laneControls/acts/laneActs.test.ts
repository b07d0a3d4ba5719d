/*
 * Checks when the stored progress of lane acts is dropped, by setting phases directly and then
 * feeding in successive rounds or rerendering the refusal hook. The acts and rounds live in
 * module-level stores that outlast a test, so the round tests each use their own task id. In those
 * tests the first round only sets a baseline, and results can be dropped only from the second one
 * on.
 */
import { cleanup, renderHook } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";
import { followLaneRound, type LaneRound, laneAct, useCurrentRefusals } from "./laneActs.js";

// Unmounts rendered hooks only; the stores keep their entries.
afterEach(cleanup);

const NOTHING_YET: LaneRound = {
  returned: null,
  instructions: null,
  runId: null,
  isAtWork: false,
  workspacePath: null,
};

test("a request for changes is told until its agent runs, and offered again if it wasn't written", () => {
  const place = { boardFolderPath: "/board", taskId: "TASK-1", lane: "lane-codex-TASK-1" };
  const changes = laneAct("changes", place);
  const round = { ...NOTHING_YET, returned: "3", instructions: "1.md", runId: "run-1" };
  followLaneRound(place, round);
  changes.set({ kind: "sent" });
  // New instructions end only a start, and a null run id never counts as a new run, so the request
  // stays.
  followLaneRound(place, { ...round, instructions: "2.md", runId: null });
  expect(changes.phase()?.kind).toBe("sent");
  followLaneRound(place, { ...round, instructions: "2.md", runId: "run-2" });
  expect(changes.phase()).toBeUndefined();

  changes.set({ kind: "recorded_only", reason: "Downwards.", text: "Not written." });
  // The run is new again, but a new run ends only a request of kind "sent".
  followLaneRound(place, { ...round, instructions: "2.md", runId: "run-3" });
  expect(changes.phase()?.kind).toBe("recorded_only");
});

test("results end with the return or the instructions that they are about, and no form with them", () => {
  const place = { boardFolderPath: "/board", taskId: "TASK-2", lane: "lane-codex-TASK-2" };
  const accept = laneAct("accept", place);
  const changes = laneAct("changes", place);
  const start = laneAct("start", place);
  const handoff = {
    taskId: "TASK-2",
    packetPath: "",
    handoffPath: "1.md",
    mode: "",
    workspace: "",
  };
  followLaneRound(place, NOTHING_YET);
  start.set({
    ...{ agent: { agentId: "codex", label: "Codex" }, kind: "sent" },
    run: { handoff, canRun: true, repo: null, warning: "Its submodules are empty." },
  });
  // The instructions go from null to "1.md", which is the start's own `handoffPath`, so the change
  // is its own doing and it stays. "2.md" below doesn't match and ends it.
  followLaneRound(place, { ...NOTHING_YET, instructions: "1.md" });
  expect(start.phase()?.kind).toBe("sent");
  followLaneRound(place, { ...NOTHING_YET, instructions: "2.md" });
  expect(start.phase()).toBeUndefined();

  accept.set({ kind: "error", text: "Run the checks first." });
  changes.set({ kind: "draft" });
  // The return goes from null to "r-2", which ends the accept's error. A draft is exempt, since
  // the operator may still be writing in it.
  followLaneRound(place, { ...NOTHING_YET, instructions: "2.md", returned: "r-2" });
  expect([accept.phase(), changes.phase()?.kind]).toEqual([undefined, "draft"]);
});

test("the end of a run isn't told beside its return, which comes first", () => {
  const place = { boardFolderPath: "/board", taskId: "TASK-3", lane: "lane-codex-TASK-3" };
  const start = laneAct("start", place);
  const handoff = { taskId: "TASK-3", packetPath: "", handoffPath: "", mode: "", workspace: "" };
  const run = {
    ...{ agent: { agentId: "codex", label: "Codex" }, runId: "run-1" },
    run: { handoff, canRun: true, repo: null },
  };
  followLaneRound(place, NOTHING_YET);
  start.set({ ...run, kind: "running", warning: undefined });
  const returned = { ...NOTHING_YET, returned: "r-1", runId: "run-1" };
  // While the run is at work, the stored round keeps the earlier return, null, instead of "r-1".
  // The next round, with the run over, therefore still sees a new return and drops "run-ended"
  // too.
  followLaneRound(place, { ...returned, isAtWork: true });
  start.set({ ...run, kind: "run-ended", outcome: { kind: "returned" } });
  followLaneRound(place, returned);
  expect(start.phase()).toBeUndefined();
});

test("a refusal goes when its lane's stage, checks or review change, but not what an accept left undone", () => {
  const place = { boardFolderPath: "/board", taskId: "TASK-1", lane: "codex" };
  const accept = laneAct("accept", place);
  const merge = laneAct("merge", place);
  merge.set({ kind: "draft", problem: "Run the checks again." });
  const refuse = () => accept.set({ kind: "error", text: "A review is due." });
  // Takes the type from the hook's signature, because laneActs.ts doesn't export it.
  type Lane = Parameters<typeof useCurrentRefusals>[2];
  const due: Lane = { stage: "returned", isUnderReview: true, checkedAt: undefined };
  const { rerender } = renderHook((lane: Lane) => useCurrentRefusals("/board", "TASK-1", lane), {
    initialProps: due,
  });
  refuse();
  // A new object with equal values doesn't rerun the effect, as its dependencies are the single
  // fields.
  rerender({ ...due });
  expect(accept.phase()?.kind).toBe("error");
  expect(merge.phase()?.kind).toBe("draft");
  // A merge goes back to "draft" when refused, so here, unlike with a new return, that draft is
  // dropped as well.
  rerender({ ...due, isUnderReview: false });
  expect(accept.phase()).toBeUndefined();
  expect(merge.phase()).toBeUndefined();
  refuse();
  rerender({ ...due, isUnderReview: false, checkedAt: 7 });
  expect(accept.phase()).toBeUndefined();
  refuse();
  // The stage changes, but an accepted stage skips the removal, so the message about the accept
  // remains.
  rerender({ ...due, stage: "accepted", isUnderReview: false, checkedAt: 7 });
  expect(accept.phase()?.kind).toBe("error");
});
