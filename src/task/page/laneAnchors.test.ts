/*
 * Checks how long an act on an agent's return counts as proof. An acceptance is noted at return 5,
 * and the same page state is then held against later board reads.
 */
import { expect, test } from "vitest";
import type { OpsSnapshot } from "../../../common/board/opsSnapshot.js";
import type { BoardRead, LaneEvidence } from "../laneEvidence.js";
import type { ProjectRecord } from "../project/projectRecord.js";
import { laneProofGates } from "../proofGates.js";
import { noteLaneAct, provenPlan } from "./laneAnchors.js";
import { createTaskPageStore } from "./taskPageStore.js";

/**
 * With a single returned lane, each gate is either 0/1 or 1/1. The repo source makes promotion
 * available.
 */
const project = {
  plan: { headline: "", summary: "", nextMove: "", roadmap: [], proofGates: laneProofGates() },
  crewStatus: [{ id: "codex", status: "returned", taskId: "TASK-1" }],
  source: { kind: "repo", target: "/shop" },
} as unknown as ProjectRecord;

/**
 * The anchor is also the chain position of the latest return. A promotion or change request left
 * at 0 is earlier than any return used here.
 */
const read = (returnAnchor: string, promotedAt = 0, sentBackAt = 0) => {
  const pin = { workspacePath: "/copy", packetPath: "/p.md", dispatchId: "d1" };
  const lane = { state: { kind: "passed" }, pin, returnAnchor } as LaneEvidence;
  const returned = { taskId: "TASK-1", agent: "codex", chainPosition: Number(returnAnchor) };
  const promotion = { taskId: "TASK-1", agent: "codex", chainPosition: promotedAt, at: "now" };
  const ops = {
    latestLaneReturns: [returned],
    promotions: [promotion],
    changeRequests: [{ taskId: "TASK-1", chainPosition: sentBackAt }],
    ...{ recentDispatches: [], openLaneDispatches: [], recentVerifies: [], openLaneVerifies: [] },
  } as unknown as OpsSnapshot;
  const place = { projectId: "p", boardFolderPath: "/board", sourceIdentity: "repo:/shop" };
  return { ...place, lanes: { "codex::TASK-1": lane }, ops, runs: [] } satisfies BoardRead;
};

test("what was done with a return counts until the next one, wherever it was merged", () => {
  const page = createTaskPageStore();
  // The read must be in the store first, because noteLaneAct takes the anchor from it and notes
  // nothing without one.
  page.setState({ boardRead: read("5") });
  noteLaneAct(page, "accepted", "codex::TASK-1");
  const gates = (now: BoardRead) =>
    provenPlan(project, now, page.getState(), new Map())?.proofGates.map(({ detail }) =>
      detail.slice(0, 3),
    );
  // The anchor is still 5, so the acceptance holds. The merge at 6 counts from the record, though
  // the page never noted it.
  expect(gates(read("5", 6))).toEqual(["1/1", "1/1", "1/1", "0/1"]);
  // What the agent says after the merge is no new work.
  expect(gates(read("7", 6))).toEqual(["1/1", "0/1", "1/1", "0/1"]);
  // The work was sent back at 7, after the merge at 6, so the merge no longer counts either.
  expect(gates(read("8", 6, 7))).toEqual(["1/1", "0/1", "0/1", "0/1"]);
});
