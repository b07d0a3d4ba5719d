/*
 * Checks the proof gates when two agents work on one task. Acceptances and merges come from the
 * board's record, while the page adds only the comparison that was noted for one agent.
 */
import { expect, test } from "vitest";
import type { OpsSnapshot } from "../../../common/board/opsSnapshot.js";
import type { ProjectRecord } from "../../project/projectRecord.js";
import { laneProofGates } from "../../project/proofGates.js";
import type { BoardRead, LaneEvidence } from "../laneEvidence.js";
import { noteReconciled, provenPlan } from "./provenPlan.js";
import { createTaskPageStore } from "./taskPageStore.js";

/**
 * Both lanes belong to TASK-1. That is why the gates counted by agent are out of 2, and those
 * counted by task out of 1.
 */
const project = {
  plan: { headline: "", summary: "", nextMove: "", roadmap: [], proofGates: laneProofGates() },
  crewStatus: [
    { id: "codex", status: "returned", taskId: "TASK-1" },
    { id: "claude", status: "returned", taskId: "TASK-1" },
  ],
  source: { kind: "repo", target: "/shop" },
} as unknown as ProjectRecord;

/**
 * Only codex has evidence, so the checks stay at 1/2 throughout. The given records are spread last
 * and replace the empty lists.
 */
const read = (returnAnchor: string, records: Partial<OpsSnapshot> = {}) => {
  const pin = { workspacePath: "/copy", packetPath: "/p.md", dispatchId: "d1" };
  const lane = { state: { kind: "passed" }, pin, returnAnchor } as LaneEvidence;
  const ops = {
    ...{ laneControlIntegrity: "verified", chainHeadPosition: 9 },
    ...{ acceptedTasks: [], promotions: [], changeRequests: [] },
    ...{ recentDispatches: [], openLaneDispatches: [], recentVerifies: [], openLaneVerifies: [] },
    ...records,
  } as unknown as OpsSnapshot;
  const place = { projectId: "p", boardFolderPath: "/board", sourceIdentity: "repo:/shop" };
  return { ...place, lanes: { "codex::TASK-1": lane }, ops, runs: [] } satisfies BoardRead;
};

test("counts one accepted agent per task, according to the record alone", () => {
  const page = createTaskPageStore();
  page.setState({ boardRead: read("5") });
  // Noted while read 5 is in the store, so it belongs to that return.
  noteReconciled(page, "codex::TASK-1");
  const gates = (now: BoardRead) =>
    provenPlan(project, now, page.getState().reconciled, new Map())?.proofGates.map(({ detail }) =>
      detail.slice(0, 3),
    );
  // The 1/2 at the end is the comparison noted for codex. Nothing is accepted or merged yet.
  expect(gates(read("5"))).toEqual(["1/2", "0/1", "0/1", "1/2"]);
  const acceptedTasks = [{ taskId: "TASK-1", agent: "codex", chainPosition: 6 }];
  // One accepted agent is enough for the task: the second gate is full although claude has no
  // acceptance.
  expect(gates(read("5", { acceptedTasks }))).toEqual(["1/2", "1/1", "0/1", "1/2"]);
  const promotions = [{ taskId: "TASK-1", agent: "codex", chainPosition: 7, at: "now" }];
  // What the agent says after the merge isn't new work, but it wasn't compared with the changes.
  expect(gates(read("8", { acceptedTasks, promotions }))).toEqual(["1/2", "1/1", "1/1", "0/2"]);
  const changeRequests = [{ taskId: "TASK-1", chainPosition: 9 }];
  // The request at 9 is later than the merge at 7, so the merge stops counting. This read has no
  // acceptance, and the comparison still belongs to return 5, not 8.
  expect(gates(read("8", { promotions, changeRequests }))).toEqual(["1/2", "0/1", "0/1", "0/2"]);
});
