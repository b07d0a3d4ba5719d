import { cleanup, renderHook } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";
import { followLaneRound, laneAct, useCurrentRefusals } from "./laneActs.js";

afterEach(cleanup);

test("a request for changes is told until its agent runs, and offered again if it wasn't written", () => {
  const place = { boardFolderPath: "/board", taskId: "TASK-1", lane: "lane-codex-TASK-1" };
  const changes = laneAct("changes", place);
  const round = { returned: "3", dispatchId: "d-1", runId: "run-1", workspacePath: null };
  followLaneRound(place, round);
  changes.set({ kind: "sent" });
  followLaneRound(place, { ...round, dispatchId: "d-2", runId: null });
  expect(changes.phase()?.kind).toBe("sent");
  followLaneRound(place, { ...round, dispatchId: "d-2", runId: "run-2" });
  expect(changes.phase()).toBeUndefined();

  changes.set({ kind: "recorded_only", reason: "Downwards.", text: "Not written." });
  followLaneRound(place, { ...round, dispatchId: "d-2", runId: "run-3" });
  expect(changes.phase()?.kind).toBe("recorded_only");
});

test("a refusal goes when its lane's stage, checks or review change, but not what an accept left undone", () => {
  const place = { boardFolderPath: "/board", taskId: "TASK-1", lane: "codex" };
  const accept = laneAct("accept", place);
  const merge = laneAct("merge", place);
  merge.set({ kind: "draft", problem: "Run the checks again." });
  const refuse = () => accept.set({ kind: "error", text: "A review is due." });
  type Lane = Parameters<typeof useCurrentRefusals>[2];
  const due: Lane = { stage: "returned", isUnderReview: true, checkedAt: undefined };
  const { rerender } = renderHook((lane: Lane) => useCurrentRefusals("/board", "TASK-1", lane), {
    initialProps: due,
  });
  refuse();
  rerender({ ...due });
  expect(accept.phase()?.kind).toBe("error");
  expect(merge.phase()?.kind).toBe("draft");
  rerender({ ...due, isUnderReview: false });
  expect(accept.phase()).toBeUndefined();
  expect(merge.phase()).toBeUndefined();
  refuse();
  rerender({ ...due, isUnderReview: false, checkedAt: 7 });
  expect(accept.phase()).toBeUndefined();
  refuse();
  rerender({ ...due, stage: "accepted", isUnderReview: false, checkedAt: 7 });
  expect(accept.phase()?.kind).toBe("error");
});
