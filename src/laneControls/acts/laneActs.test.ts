import { expect, test } from "vitest";
import { followLaneRound, laneAct } from "./laneActs.js";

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
