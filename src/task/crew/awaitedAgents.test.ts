/*
 * Checks, on one snapshot where two agents share a task, that the last dispatch is weighed against
 * the last return.
 */
import { expect, it } from "vitest";
import type { OpsSnapshot } from "../../../common/board/opsSnapshot.js";
import { awaitedAgents } from "./awaitedAgents.js";

it("names the agents that a task is still waiting for", () => {
  const taskId = "TASK-1";
  const lane = (agent: string) => ({
    taskId,
    agent,
    laneId: `${agent}::${taskId}`,
    packetPath: "/board/queue/TASK-1.md",
  });
  const sent = (agent: string, chainPosition: number) => ({ taskId, agent, chainPosition });
  const ops = {
    laneControlIntegrity: "verified",
    laneAssignments: ["claude", "codex"].map(lane),
    formerAssignees: [],
    pendingSteering: [],
    recentVerifies: [],
    openLaneVerifies: [],
    openLaneDispatches: [],
    recentDispatches: [sent("claude", 1), sent("codex", 2), sent("codex", 6)],
    latestLaneReturns: [sent("claude", 4), sent("codex", 3)],
  } as unknown as OpsSnapshot;
  // Codex returned at position 3 but was sent the task again at 6, so it is awaited. Claude was
  // sent it at 1 and returned at 4, so codex waits for nobody.
  expect(awaitedAgents(ops, taskId, "claude")).toEqual(["codex"]);
  expect(awaitedAgents(ops, taskId, "codex")).toEqual([]);
});
