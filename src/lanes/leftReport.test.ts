/*
 * Checks when a returned lane may count as leaving only its report. Each case builds a real board,
 * dispatches the task, optionally records a passed check, and then asks leavesOnlyReport about a
 * given list of changed files.
 */
import { expect, test } from "vitest";
import type { LatestLaneReturn } from "../../common/board/opsSnapshot.js";
import { makeActBoard, TASK } from "../../main/board/acts/testing/actBoard.js";
import { pinOf } from "../../main/board/lanes/testing/chain.js";
import { readOpsSnapshot } from "../../main/board/readModel/readOpsSnapshot.js";
import { leavesOnlyReport } from "./leftReport.js";

/**
 * The dispatch pin, the verify record and the diff all name this same folder, which ties them to
 * one copy.
 */
const COPY = "/work/claude-copy";
const REPORT = { path: "audit.md", status: "??" };
const CODE = { path: "src/a.js", status: "M" };

// The last case shows that a passed check isn't enough: the report must be a new file ("??"), not
// an edit of an existing one ("M").
test.each([
  ["only a report", [REPORT], false, true],
  ["a report beside work that was never checked", [CODE, REPORT], false, false],
  ["a report beside work that passed its checks", [CODE, REPORT], true, true],
  ["an edit of a file that it calls its report", [{ ...REPORT, status: "M" }], true, false],
])("%s", async (_what, files, isChecked, isAcceptable) => {
  const { boardFolderPath, dispatch, record } = await makeActBoard();
  await dispatch("claude", { pin: pinOf(COPY) });
  if (isChecked) {
    await record({
      ...{ type: "verify", id: "v-1", taskId: TASK, workspace: COPY, allPassed: true },
      ...{ checkCount: 1, failCount: 0, infraCount: 0, policyAllowed: true },
      ...{ pinStatus: "intact", pinDetails: [], at: "2026-03-02T10:00:00.000Z" },
    });
  }
  const returned: Partial<LatestLaneReturn> = { taskId: TASK, agent: "claude", report: "audit.md" };
  // The return is put into the snapshot by hand instead of being recorded, with only the fields
  // set here, hence the cast.
  const latestLaneReturns = [{ ...returned, chainPosition: 1 } as LatestLaneReturn];
  const ops = { ...(await readOpsSnapshot(boardFolderPath)), latestLaneReturns };
  const diff = { workspace: COPY, onlyUncommitted: "audit.md", files };
  expect(leavesOnlyReport(ops, TASK, "claude", diff)).toBe(isAcceptable);
});
