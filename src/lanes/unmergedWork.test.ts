import { expect, test } from "vitest";
import type { AcceptedFate, OpsSnapshot } from "../../common/board/opsSnapshot.js";
import { freshOps } from "../dispatch/testing/startBridge.js";
import { isWorkUnmerged } from "./unmergedWork.js";

const taskId = "TASK-0001";

/** A task that Codex and then Claude returned, and of which the operator accepted Codex's work. */
function opsAfter(returns: Record<string, [at: number, files: number]>, fate?: AcceptedFate) {
  const lanes = Object.entries(returns).map(([agent, [chainPosition, files]]) => ({
    ...{ taskId, agent, laneId: `${agent}::${taskId}`, assignmentId: agent, chainPosition: 1 },
    ...{ id: agent, pin: { sandboxWorkspace: `/copies/${agent}` } },
    returned: {
      ...{ taskId, agent, chainPosition, chainHash: agent },
      work: { state: "REVIEW_READY", chainPosition, chainHash: agent },
      scopeNote: `observed ${files} changed file(s) — packet declares no scope`,
    },
  }));
  return freshOps({
    laneAssignments: lanes,
    openLaneDispatches: lanes,
    latestLaneReturns: lanes.map(({ returned }) => returned),
    acceptedTasks: fate ? [{ taskId, agent: "codex", chainPosition: 5, fate }] : [],
  } as unknown as Partial<OpsSnapshot>);
}

test.each([
  ["changes wait for a verdict", opsAfter({ codex: [2, 3] }), true],
  ["only a report came back", opsAfter({ codex: [2, 0] }), false],
  ["accepted work waits for its merge", opsAfter({ codex: [2, 3] }, { kind: "waits" }), true],
  ["it was merged", opsAfter({ codex: [2, 3], claude: [3, 1] }, { kind: "merged" }), false],
  [
    "and another agent came late",
    opsAfter({ codex: [2, 3], claude: [6, 1] }, { kind: "merged" }),
    false,
  ],
])("knows whether a next task begins without this one's work: %s", (_, ops, isUnmerged) => {
  expect(isWorkUnmerged(ops, taskId, "REVIEW_READY")).toBe(isUnmerged);
});
