/*
 * Checks how a project's plan gates move as the board's record changes, with one task that two
 * agents share. A comparison is noted once in the module's shared store, and fixtures of the board
 * are then passed to provenPlan together with that store's state. Each expectation depends on this
 * first note, so the order of the steps matters.
 */
import { expect, test } from "vitest";
import type { OpsSnapshot } from "../../../common/board/opsSnapshot.js";
import type { ProjectRecord } from "../../project/projectRecord.js";
import { laneProofGates } from "../../project/proofGates.js";
import type { BoardRead, LaneEvidence } from "./laneEvidence.js";
import { noteReconciled, provenPlan, reconciledReturns } from "./provenPlan.js";

/**
 * Both agents have the same task, so gates about lanes count out of 2 and gates about tasks out of
 * 1.
 */
const project = {
  plan: { headline: "", summary: "", nextMove: "", roadmap: [], proofGates: laneProofGates() },
  crewStatus: [
    { id: "codex", status: "returned", taskId: "TASK-1" },
    { id: "claude", status: "returned", taskId: "TASK-1" },
  ],
  source: { kind: "repo", target: "/shop" },
} as unknown as ProjectRecord;

const assignment = {
  ...{ taskId: "TASK-1", laneId: "codex::TASK-1", agent: "codex", packetPath: "/p.md" },
  ...{ assignmentId: "d1", assignedAt: "2026-03-02T09:00:00.000Z", chainPosition: 1 },
};

/**
 * The records are spread last, so a test replaces whole lists, such as acceptedTasks, and keeps
 * the other defaults.
 */
const read = (returnAnchor: string, records: Partial<OpsSnapshot> = {}) => {
  const pin = { workspacePath: "/copy", packetPath: "/p.md", dispatchId: "d1" };
  const lane = { state: { kind: "passed" }, pin, returnAnchor } as LaneEvidence;
  const ops = {
    ...{ laneControlIntegrity: "verified", eventChain: { status: "verified" } },
    ...{ laneAssignments: [assignment], heldLanes: [], latestLaneReturns: [] },
    ...{
      acceptedTasks: [],
      outdatedAccepts: [],
      formerAssignees: [],
      promotions: [],
      changeRequests: [],
      pausedTasks: [],
    },
    ...{
      recentDispatches: [],
      openLaneDispatches: [{ id: "d1", pin: { sandboxWorkspace: "/copy" } }],
      recentVerifies: [],
      openLaneVerifies: [],
    },
    ...records,
  } as unknown as OpsSnapshot;
  // These two values become part of the anchor. An empty one would keep a noted comparison from
  // matching.
  const place = { projectId: "p", boardFolderPath: "/board", sourceIdentity: "repo:/shop" };
  return { ...place, lanes: { "codex::TASK-1": lane }, ops, runs: [] } satisfies BoardRead;
};

test("counts one accepted agent per task, according to the record alone", () => {
  noteReconciled(read("5"), "codex::TASK-1");
  // Keeps just the count at the start of each detail, which works while both numbers have one
  // digit.
  const gates = (now: BoardRead) =>
    provenPlan(project, now, reconciledReturns.getState(), new Map())?.proofGates.map(
      ({ detail }) => detail.slice(0, 3),
    );
  // Claude has no lane in this read, so its checks and comparison count as missing: 1/2 in the
  // first and last gate.
  expect(gates(read("5"))).toEqual(["1/2", "0/1", "0/1", "1/2"]);
  const acceptedAs = (kind: "waits" | "merged") => ({
    acceptedTasks: [{ taskId: "TASK-1", agent: "codex", chainPosition: 6, fate: { kind } }],
  });
  expect(gates(read("5", acceptedAs("waits")))).toEqual(["1/2", "1/1", "0/1", "1/2"]);
  // Reading with anchor 8 no longer matches the comparison noted for anchor 5, so the last gate
  // falls from 1/2 to 0/2.
  const merged = acceptedAs("merged");
  // What the agent says after the merge isn't new work, but it wasn't compared with the changes.
  expect(gates(read("8", merged))).toEqual(["1/2", "1/1", "1/1", "0/2"]);
  // Nor does another agent's late return undo it.
  const late = { ...assignment, agent: "claude", laneId: "claude::TASK-1", assignmentId: "d2" };
  // Position 9 comes after the acceptance at 6, which makes this return the late one.
  const work = { chainPosition: 9, chainHash: "h9", state: "RETURNED" };
  const returned = { taskId: "TASK-1", agent: "claude", eventId: "r", ...work, work };
  const both = { laneAssignments: [assignment, late], latestLaneReturns: [returned] };
  expect(gates(read("8", { ...merged, ...both }))?.slice(1, 3)).toEqual(["1/1", "1/1"]);
});
