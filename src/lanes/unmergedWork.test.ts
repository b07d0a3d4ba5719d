/*
 * Checks `isWorkUnmerged` on made-up records, in which agents return work at given positions and
 * an accept, if any, stands at position 5. Only claude's copy has a changed file, so the result
 * depends on who returned, when, and how the accept ended.
 */
import { expect, test } from "vitest";
import type { AcceptedFate, OpsSnapshot } from "../../common/board/opsSnapshot.js";
import { freshOps } from "../dispatch/testing/startBridge.js";
import { isWorkUnmerged } from "./unmergedWork.js";

const taskId = "TASK-0001";

/** A task that agents returned, each at its place on the record, perhaps with an accept after it. */
function opsAfter(
  returns: Record<string, number>,
  fate?: AcceptedFate,
  choosesNothing?: true,
): OpsSnapshot {
  // Each lane starts at position 1, before any return, and serves as assignment and open dispatch
  // alike.
  const lanes = Object.entries(returns).map(([agent, chainPosition]) => ({
    ...{ taskId, agent, laneId: `${agent}::${taskId}`, assignmentId: agent, chainPosition: 1 },
    ...{ id: agent, pin: { sandboxWorkspace: `/copies/${agent}` } },
    returned: {
      ...{ taskId, agent, chainPosition, chainHash: agent },
      work: { state: "REVIEW_READY", chainPosition, chainHash: agent },
    },
  }));
  // Because of the cast, the compiler won't report a field that the function needs and these lanes
  // lack.
  return freshOps({
    laneAssignments: lanes,
    openLaneDispatches: lanes,
    latestLaneReturns: lanes.map(({ returned }) => returned),
    acceptedTasks: fate ? [{ taskId, agent: "codex", chainPosition: 5, fate, choosesNothing }] : [],
  } as unknown as Partial<OpsSnapshot>);
}

// In the last two cases claude returns at 6, after the accept at 5. Only `choosesNothing` differs,
// and it alone turns the answer to true.
test.each([
  ["changes wait for a verdict", opsAfter({ codex: 2, claude: 3 }), true],
  ["nothing was changed, or it was merged by hand", opsAfter({ codex: 2 }), false],
  ["accepted work waits for its merge", opsAfter({ codex: 2 }, { kind: "waits" }), true],
  ["it was merged", opsAfter({ codex: 2, claude: 3 }, { kind: "merged" }), false],
  ["it came after its review", opsAfter({ codex: 2, claude: 6 }, { kind: "merged" }, true), true],
  ["another agent came late", opsAfter({ codex: 2, claude: 6 }, { kind: "merged" }), false],
])("knows whether a next task begins without this one's work: %s", async (_, ops, isUnmerged) => {
  const file = { path: "list.txt", status: "M" };
  const diffOf = async (copy: string) => ({ files: copy === "/copies/claude" ? [file] : [] });
  const task = { taskId, state: "REVIEW_READY" } as const;
  expect(await isWorkUnmerged(ops, task, diffOf)).toBe(isUnmerged);
});
