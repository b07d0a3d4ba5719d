/*
 * Runs the operator's acts on lanes (hold, release, repair, steer and reassign) and compares the
 * answer, the packet's text and the lanes as read back from the chain. States that an act would
 * refuse to create are written straight onto the chain with `board.record`. The requests `steer`
 * and `move` both name the assignment `d-1`, so a test has to dispatch codex with that id before
 * they can succeed.
 */
import { cp } from "node:fs/promises";
import path from "node:path";
import { expect, test } from "vitest";
import type { PacketEventRequest } from "../../../common/board/packetEvents.js";
import { makeFolder } from "../../platform/testing/folders.js";
import { eventPathOf } from "../../record/headRecords.js";
import { laneTarget } from "../lanes/fields.js";
import { holdRecord } from "../lanes/holdRecords.js";
import { heldLanesFromEventPath } from "../lanes/laneProjection.js";
import { dispatchOf } from "../lanes/testing/chain.js";
import { makeActBoard, TASK } from "./testing/actBoard.js";

/**
 * The acts go to codex's lane unless a case names another agent.
 */
const LANE = `codex::${TASK}`;
/**
 * The line break matters: the chain keeps it, while the packet's signal block must show the reason
 * on one line.
 */
const reason = { operatorReason: "Wait for\nthe audit." };

test("a lane is held once, and released once", async () => {
  const board = await makeActBoard();
  await expect(board.act("operator_release", reason)).rejects.toThrow(
    `operator_release refused: lane ${LANE} is not held by a validated chain record.`,
  );
  // The level is sent in lower case to show that case doesn't count; the block below has it in
  // capitals.
  const held = await board.act("operator_hold", { ...reason, autonomyLevel: "full_human" });
  expect(held.laneControlRecorded).toBe("hold");
  expect((await board.lanes()).heldLanes).toMatchObject([
    { id: held.laneControlRecordId, laneId: LANE, reason: reason.operatorReason },
  ]);
  expect(await board.packet()).toMatch(
    /action=operator_hold\nverdict=As agreed.\nlane=codex::TASK-0042\nlevel=FULL_HUMAN\nreason=Wait for the audit.\nposition=1\nat=/,
  );
  await expect(board.act("operator_hold", reason)).rejects.toThrow(
    `lane ${LANE} is already HELD at FULL_HUMAN by record ${held.laneControlRecordId}.`,
  );
  expect(await board.act("operator_release", reason)).toMatchObject({
    laneControlRecorded: "release",
  });
  expect(await board.lanes()).toMatchObject({ integrity: "verified", heldLanes: [] });
});

test("a hold can be released on a lane that never got its task, or lost it", async () => {
  const board = await makeActBoard();
  // Nothing is dispatched yet, so any agent's lane can be held. Once codex has the task, kimi's
  // lane is held without an assignment, and only a release may still reach it.
  await board.act("operator_hold", { ...reason, agentId: "kimi" });
  await board.dispatch("codex", { id: "d-1" });
  await board.act("operator_release", { ...reason, agentId: "kimi" });
  await board.act("operator_reassign", move);
  // The move has just made codex a former assignee, and the act would refuse a hold on its lane.
  // The record therefore goes onto the chain directly, and the release after it must still work.
  await board.record(holdRecord(laneTarget(TASK, "codex", board.filePath), "Too late."));
  await board.act("operator_release", reason);
  expect(await board.lanes()).toMatchObject({ integrity: "verified", heldLanes: [] });
});

test("a lane control names its lane, its reason and the one level", async () => {
  const board = await makeActBoard();
  await board.dispatch("claude");
  // In the first case the `x` stands behind 4000 blanks, past the part of the reason that is kept,
  // so only blanks remain. In the last one the request is complete, but claude has the task and
  // codex never had it.
  const cases: [Partial<PacketEventRequest>, string][] = [
    [{ operatorReason: `${" ".repeat(4000)}x` }, "operator_hold requires a typed reason"],
    [
      { ...reason, agentId: "" },
      "operator_hold requires agentId so the governed lane is explicit.",
    ],
    [{ ...reason, autonomyLevel: "supervised" }, "autonomyLevel SUPERVISED is not supported in v1"],
    [reason, `${LANE} has no current chain-projected assignment. Refresh the exact lane target.`],
  ];
  for (const [changes, message] of cases) {
    await expect(board.act("operator_hold", changes)).rejects.toThrow(message);
  }
  // The one record is the dispatch, so no refused hold got onto the chain.
  expect(await board.records()).toHaveLength(1);
});

test("a repair brings lane control back, with every lane held that may have been", async () => {
  const board = await makeActBoard();
  const repair = () => board.act("operator_repair_lane_control", reason);
  await expect(repair()).rejects.toThrow("lane-control schema is already verified");
  const lane = (agent: string) => laneTarget(TASK, agent, board.filePath);
  await board.record(holdRecord(lane("kimi"), "Busy."));
  // The level makes this record fail, but its lane can still be read, which is what lets the
  // repair go ahead.
  await board.record({ ...holdRecord(lane("claude"), "Lost."), level: "NONE" });
  expect((await board.lanes()).integrity).toBe("unverifiable");
  // The three lanes are kimi's with its valid hold, claude's with the broken one, and codex's,
  // which the repair itself is aimed at.
  expect(await repair()).toMatchObject({
    laneControlRepairRecorded: true,
    laneControlRecoveredLaneCount: 3,
  });
  const { integrity, heldLanes } = await board.lanes();
  expect(integrity).toBe("verified");
  expect(heldLanes.map(({ laneId }) => laneId)).toEqual([`claude::${TASK}`, LANE, `kimi::${TASK}`]);
  expect(await board.packet()).toContain("\nstate=HELD\n");

  // The holds must not depend on where the board lies: a copy in another folder gives the same
  // three lanes, although they were recorded with the packet's path in the first folder.
  const elsewhere = path.join(await makeFolder("copied-"), "board");
  await cp(board.boardFolderPath, elsewhere, { recursive: true });
  expect((await heldLanesFromEventPath(eventPathOf(elsewhere))).heldLanes).toHaveLength(3);
});

test("a repair is refused when nothing is broken", async () => {
  const board = await makeActBoard();
  await board.dispatch("codex", { id: "d-1" });
  // No record with the id `steer-1` exists, so the lane commands don't validate although no hold
  // is broken. A repair has nothing to mend there.
  await board.dispatch("codex", { id: "d-2", steeringRecordIds: ["steer-1"] });
  await expect(board.act("operator_repair_lane_control", reason)).rejects.toThrow(
    "operator_repair_lane_control refused: no lane-control record failed.",
  );
  // A number as `laneId` can't be tied to a lane. This refusal is tested before the one above, so
  // it now comes first.
  await board.record({ ...holdRecord(laneTarget(TASK, "codex", board.filePath), "x"), laneId: 1 });
  await expect(board.act("operator_repair_lane_control", reason)).rejects.toThrow(
    "1 malformed lane-control record(s) cannot be attributed to an exact lane.",
  );
});

const steer = {
  steeringNote: "Keep the names.\nAll of them.",
  laneCommandAssignmentId: "d-1",
  laneCommandRequestId: "request-1",
};

test("a steer that is sent twice is recorded and noted once", async () => {
  const board = await makeActBoard();
  await board.dispatch("codex", { id: "d-1" });
  const first = await board.act("operator_steer", steer);
  const packet = await board.packet();
  const second = await board.act("operator_steer", steer);
  // The request id and the content are the same, so the second answer repeats the first, down to
  // the record's id, and the packet stays as it is.
  expect(second).toEqual(first);
  expect(await board.packet()).toBe(packet);
  expect(packet).toContain(`command_id=${first.laneCommandRecordId}\nrequest_id=request-1\n`);
  expect((await board.lanes()).pendingSteering).toMatchObject([
    { id: first.laneCommandRecordId, note: steer.steeringNote, priorState: "RETURNED" },
  ]);
  // A new verdict makes a new signal block but no new command. The packet now names the command
  // twice, while the chain holds two records: the dispatch and one steer.
  await board.act("operator_steer", { ...steer, verdict: "Once more." });
  expect((await board.packet()).match(/command_id=/g)).toHaveLength(2);
  expect(await board.records()).toHaveLength(2);
});

const move = {
  operatorReason: "On leave.",
  reassignToAgent: "Claude Code",
  laneCommandAssignmentId: "d-1",
  laneCommandRequestId: "request-2",
};

test("accepted work can't be taken from its agent until it is merged", async () => {
  const board = await makeActBoard();
  await board.dispatch("codex", { id: "d-1" });
  // The accept blocks the move until a `promotion` record, which counts as the merge, follows it
  // for the same task and agent.
  const work = { taskId: TASK, agent: "codex", at: "2026-03-02T10:00:00.000Z" };
  await board.record({ ...work, id: "accept", type: "accept" });
  await expect(board.act("operator_reassign", move)).rejects.toThrow(
    "Merge it or request changes first.",
  );
  await board.record({ ...work, id: "merge", type: "promotion" });
  await board.act("operator_reassign", move);
});

test("a reassignment takes the hold along and names the new assignee", async () => {
  const board = await makeActBoard();
  await board.dispatch("codex", { id: "d-1" });
  const hold = await board.act("operator_hold", reason);
  const moved = await board.act("operator_reassign", move);
  const { integrity, assignments, heldLanes } = await board.lanes();
  expect(integrity).toBe("verified");
  // The id of the reassignment becomes the id of the new assignment, so a later command for
  // claude's lane has to name it in place of `d-1`.
  expect(assignments).toMatchObject([{ agent: "claude", assignmentId: moved.laneCommandRecordId }]);
  // The hold keeps the id of its first record and only changes lanes, so a move is no way around a
  // hold.
  expect(heldLanes).toMatchObject([{ id: hold.laneControlRecordId, laneId: `claude::${TASK}` }]);
  expect(await board.packet()).toContain(
    `agent=claude\ndispatch_id=${moved.laneCommandRecordId}\nstate=REASSIGNED\n`,
  );
  await expect(board.act("operator_hold", reason)).rejects.toThrow("codex is a FORMER assignee");
});

test("a lane command is refused when it isn't what the operator saw", async () => {
  const board = await makeActBoard();
  // This is tested before any dispatch, because a lane without an assignment is refused whatever
  // assignment the request names.
  await expect(board.act("operator_steer", steer)).rejects.toThrow(
    `${LANE} has no current chain-projected assignment. Dispatch the exact lane before applying Davuz controls.`,
  );
  await board.dispatch("codex", { id: "d-1" });
  await board.dispatch("kimi", { id: "d-2" });
  // Claude has no assignment here, so the act would refuse this hold. It is needed below, where
  // `move` must fail because its target lane is held.
  await board.record(holdRecord(laneTarget(TASK, "claude", board.filePath), "Busy."));
  // This steer uses up `request-1`. The cases below that send this id with another note, or with a
  // reassignment, must be refused rather than answered with the old record.
  await board.act("operator_steer", steer);
  // Each case changes a request that is otherwise good. `d-0` stands for an operator who still
  // sees an older assignment than the current `d-1`.
  const cases: [string, Partial<PacketEventRequest>, string][] = [
    [
      "operator_steer",
      { ...steer, laneCommandAssignmentId: "d-0" },
      "epoch changed from d-0 to d-1",
    ],
    [
      "operator_steer",
      { ...steer, laneCommandAssignmentId: " " },
      "requires laneCommandAssignmentId",
    ],
    [
      "operator_steer",
      { ...steer, laneCommandRequestId: "seven77" },
      "requires a valid laneCommand",
    ],
    ["operator_steer", { ...steer, steeringNote: "\n" }, "requires a steering note"],
    ["operator_steer", { ...steer, steeringNote: "Else." }, "bound to different command content."],
    ["operator_reassign", { ...move, operatorReason: "" }, "requires a typed reason"],
    ["operator_reassign", { ...move, reassignToAgent: "" }, "requires reassignToAgent"],
    ["operator_reassign", { ...move, reassignToAgent: "Nobody" }, "refused: Agent Nobody does not"],
    [
      "operator_reassign",
      { ...move, reassignToAgent: "Codex" },
      "resolves to the current assignee.",
    ],
    [
      "operator_reassign",
      { ...move, reassignToAgent: "kimi" },
      "is already an active assignment for",
    ],
    ["operator_reassign", move, `target lane claude::${TASK} is already HELD by record`],
    [
      "operator_reassign",
      { ...move, reassignToAgent: "cursor", laneCommandRequestId: "request-1" },
      "is already bound to a recorded command.",
    ],
  ];
  for (const [action, changes, message] of cases) {
    await expect(board.act(action, changes)).rejects.toThrow(message);
  }
  // The four are the two dispatches, the hold and the steer from the setup; none of the refused
  // commands left a record.
  expect(await board.records()).toHaveLength(4);
});

test("no lane command locks a board with a malformed old dispatch", async () => {
  const board = await makeActBoard();
  // The relative packet path is what makes this dispatch malformed. The board still validates with
  // it, as the last check shows, so the command must be refused before it is recorded, although it
  // concerns another task.
  await board.record(dispatchOf("TASK-0001", "codex", { packetPath: "queue/relative.md" }));
  await board.dispatch("codex", { id: "d-1" });
  for (const [action, changes] of [
    ["operator_steer", steer],
    ["operator_reassign", move],
  ] as const) {
    await expect(board.act(action, changes)).rejects.toThrow(
      `${action} refused: an older dispatch record on this board is malformed, and this command would make every lane unverifiable. Nothing was recorded.`,
    );
  }
  expect((await board.lanes()).integrity).toBe("verified");
});
