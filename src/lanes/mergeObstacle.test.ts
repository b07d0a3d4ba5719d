/*
 * Runs mergeObstacle over a table of situations and compares the one obstacle it names, or
 * undefined where a merge can go ahead or the checks have to come first. Each case builds its own
 * board, dispatches the task to one agent and, if asked to, records a run of the checks. The
 * return and what git finds are then laid over that as plain objects, so no repository is needed.
 */
import { expect, test } from "vitest";
import type { LatestLaneReturn } from "../../common/board/opsSnapshot.js";
import type { LaneDiff } from "../../common/verify/laneDiff.js";
import { makeActBoard, TASK } from "../../main/board/acts/testing/actBoard.js";
import { pinOf } from "../../main/board/lanes/testing/chain.js";
import { readOpsSnapshot } from "../../main/board/readModel/readOpsSnapshot.js";
import { type MergeObstacle, mergeObstacle } from "./mergeObstacle.js";
import { standingOnBoard } from "./standingOnBoard.js";
import { laneDiffOf } from "./testing/laneDiffOf.js";

const COPY = "/work/claude-copy";
const REPORT = { path: "audit.md", status: "??" };
/**
 * Beside the report this makes two files, so a report left over is an obstacle only once the
 * checks have passed. With the report alone, the count of one is enough.
 */
const CODE = { path: "src/a.js", status: "M" };

/**
 * The conflict counts only while madeOn equals the branch that the diff goes into, which is why
 * the case with "old" expects no obstacle.
 */
const CONFLICT = { conflicts: ["src/a.js"], madeOn: "main" };
/**
 * This name has to match both the path in REPORT and the report that the return names, or the case
 * turns into plain uncommitted work.
 */
const LEFT = { uncommitted: true, uncommittedFiles: ["audit.md"] };

test.each<
  [
    what: string,
    found: Partial<LaneDiff>,
    isChecked: boolean | "failed" | "before",
    MergeObstacle | undefined,
  ]
>([
  ["committed work", {}, true, undefined],
  ["a report alone", { ...LEFT, files: [REPORT] }, false, "onlyReport"],
  ["a report beside unchecked work", { ...LEFT, files: [CODE, REPORT] }, false, undefined],
  ["a report beside checked work", { ...LEFT, files: [CODE, REPORT] }, true, "onlyReport"],
  [
    "an edit of a file that it calls its report",
    { ...LEFT, files: [{ ...REPORT, status: "M" }] },
    true,
    "uncommitted",
  ],
  ["an edit beside a commit", { uncommitted: true }, false, undefined],
  ["an edit alone", { uncommitted: true, bringsNothing: true }, false, "uncommitted"],
  ["a submodule's commit", { uncommitted: true, unpushed: ["lib"] }, false, "unpushed"],
  ["work on a branch of its own", { toMoveHere: "cv/claude/TASK-1" }, false, "otherBranch"],
  [
    "the same beside files that can be from the checks",
    { toMoveHere: "cv/claude/TASK-1", uncommitted: true },
    false,
    "otherBranch",
  ],
  [
    "work that passed before the operator changed the checks",
    { hasOtherChecks: true },
    true,
    undefined,
  ],
  ["work that failed before that", { hasOtherChecks: true }, "failed", "otherChecks"],
  ["the same, merged by hand", { hasOtherChecks: true, files: [] }, "failed", "nothing"],
  ["no change", { files: [] }, true, "nothing"],
  ["a conflict", CONFLICT, true, "conflict"],
  ["a conflict beside a report", { ...CONFLICT, ...LEFT, files: [CODE, REPORT] }, true, "conflict"],
  [
    "a conflict with a branch that isn't the task's",
    { ...CONFLICT, madeOn: "old" },
    true,
    undefined,
  ],
  ["a conflict of unchecked work", CONFLICT, false, undefined],
  ["a conflict of work that failed", CONFLICT, "failed", undefined],
  ["work that its agent has committed since a run without checks", {}, "before", undefined],
])("%s", async (_what, found, isChecked, obstacle) => {
  const { boardFolderPath, dispatch, record } = await makeActBoard();
  await dispatch("claude", { pin: pinOf(COPY) });
  if (isChecked) {
    const hasFailed = isChecked === "failed";
    const withoutChecks = { checkCount: 0, workspaceClean: false };
    // The last spread has to stay last: for "before" it replaces the check count of 1 with 0 and
    // marks the copy as not clean.
    await record({
      ...{ type: "verify", id: "v-1", taskId: TASK, workspace: COPY, checkCount: 1 },
      ...{ allPassed: !hasFailed, failCount: hasFailed ? 1 : 0, infraCount: 0 },
      policyAllowed: true,
      ...{ pinStatus: "intact", pinDetails: [], at: "2026-03-02T10:00:00.000Z" },
      ...(isChecked === "before" && withoutChecks),
    });
  }
  const returned: Partial<LatestLaneReturn> = { taskId: TASK, agent: "claude", report: "audit.md" };
  // Position 9 places the return after the recorded run, and 1 places it before.
  const latestLaneReturns = [
    { ...returned, chainPosition: isChecked === "before" ? 9 : 1 } as LatestLaneReturn,
  ];
  const ops = { ...(await readOpsSnapshot(boardFolderPath)), latestLaneReturns };
  const [lane] = standingOnBoard({ ops, taskId: TASK, state: "REVIEW_READY", runs: [] }).lanes;
  const diff = laneDiffOf({ workspace: COPY, ...found });
  // With reading false, git's answer decides what is uncommitted, not the recorded run.
  expect(lane && mergeObstacle(ops, TASK, lane, { value: diff, reading: false })).toBe(obstacle);
});
