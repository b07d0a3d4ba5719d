/*
 * Checks which of a task's lanes `nextLane` picks, by passing it small hand-made lanes and
 * comparing the agent of the result.
 */
import { expect, test } from "vitest";
import { nextLane } from "./nextActs.js";
import type { LaneStanding } from "./standing.js";

const lane = (agent: string, changes: Partial<LaneStanding>): LaneStanding => ({
  ...{ agent, laneId: `${agent}::TASK-1`, stage: "given", state: "IN_PROGRESS", acts: ["run"] },
  ...{ returned: undefined, isSentBack: false, isCommitRefused: false, isAcceptOutdated: false },
  ...changes,
});
const working = lane("claude", { stage: "working", acts: [] });
const returned = lane("codex", { stage: "returned", acts: ["checks", "accept"] });
const asking = lane("kimi", { stage: "ended", acts: ["unblock"], asksOperator: true });
const failed = lane("codex", { stage: "ended", acts: ["runAgain"] });
/**
 * Keeps the default stage "given" and act "run", without which `isToRunAfterRequest` would not
 * match it.
 */
const sentBack = lane("claude", { isSentBack: true });

// The order within each list matters: a lane that was sent back is preferred only if the first
// open lane has ended, so [failed, sentBack] gives "claude" but [returned, sentBack] gives
// "codex".
test.each<[what: string, lanes: LaneStanding[], agent: string | undefined]>([
  ["none while all work", [working], undefined],
  ["the return, while another agent works", [working, returned], "codex"],
  ["the one who asks, before any return", [returned, asking], "kimi"],
  ["the one sent back, before one whose run failed", [failed, sentBack], "claude"],
  ["the return, before the one sent back", [returned, sentBack], "codex"],
])("the next lane is %s", (_, lanes, agent) => {
  expect(nextLane({ lanes })?.agent).toBe(agent);
});
