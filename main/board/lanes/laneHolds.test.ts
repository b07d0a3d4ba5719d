/*
 * Checks which lanes count as held after a chain of holds, releases, moves and repairs, and when
 * the chain as a whole becomes unverifiable. Records come from the same builders that the program
 * writes with, and are then damaged by overwriting single fields. `outcome` boils a chain down to
 * lane and hold id, and `repaired` appends a repair that was computed from the records before it.
 */
import { expect, test } from "vitest";
import type { BoardEventRecord } from "../../../common/board/boardRecord.js";
import type { HeldLane, LaneTarget } from "../../../common/board/lanes.js";
import { reassignRecord } from "./commandRecords.js";
import { laneTarget } from "./fields.js";
import { holdRecord, releaseRecord, repairRecord } from "./holdRecords.js";
import { deriveHeldLanes, evaluateLaneControls, findHeldLane } from "./laneHolds.js";
import { assignmentOf, chainOf, dispatchOf, packetOf } from "./testing/chain.js";

const lane = (agent: string, taskId = "TASK-0007") => laneTarget(taskId, agent, packetOf(taskId));
const codex = lane("codex");
const claude = lane("claude");
const hold = holdRecord(codex, "Wait for the audit.\nUntil Monday.");
const hold2 = holdRecord(codex, "Again.");
/**
 * Puts the record on a chain of its own to get the hold as readers see it, because a release
 * copies its id and level from there.
 */
const held = (record: object): HeldLane => {
  const found = deriveHeldLanes(chainOf(record))[0];
  if (!found) throw new Error("not held");
  return found;
};
const release = (record: object, target = codex) => releaseRecord(target, held(record), "Done.");
const toClaude = reassignRecord(assignmentOf("TASK-0007", "codex", "dispatch-1"), {
  requestId: "request-1",
  priorState: "READY",
  toAgent: "claude",
  reason: "On leave.",
});
/**
 * Opens the assignment that `toClaude` names. The ids must agree, or the move would be invalid.
 */
const dispatch = dispatchOf("TASK-0007", "codex", { id: "dispatch-1" });
/**
 * The level makes the record invalid, but its lane fields stay intact, so a repair can still tell
 * which lane it meant.
 */
const badLevel = { ...hold, level: "SUPERVISED" };

/** The held lanes with the ids of their holds, or "unverifiable". */
const outcome = (records: readonly BoardEventRecord[]) =>
  evaluateLaneControls(records).valid
    ? deriveHeldLanes(records).map(({ laneId, id }) => `${laneId} by ${id}`)
    : "unverifiable";

// A release has to name the hold that is in force: after `hold2`, one that names `hold` is
// refused. A move changes the lane of a hold but not its id, so the hold first given on codex
// shows up under claude and is released there.
test.each<[string, object[], string[] | "unverifiable"]>([
  ["nothing", [], []],
  ["a hold", [hold], [`codex::TASK-0007 by ${hold.id}`]],
  ["a release of that hold", [hold, release(hold)], []],
  ["the same release twice", [hold, release(hold), release(hold)], "unverifiable"],
  ["a release of an older hold", [hold, release(hold), hold2, release(hold)], "unverifiable"],
  ["a second hold", [hold, hold2], "unverifiable"],
  ["another level", [badLevel], "unverifiable"],
  ["another lane's id", [{ ...hold, laneId: claude.laneId }], "unverifiable"],
  ["a relative packet path", [{ ...hold, packetPath: "queue/a.md" }], "unverifiable"],
  ["a hold moves with the task", [dispatch, hold, toClaude], [`claude::TASK-0007 by ${hold.id}`]],
  ["and is released on the new lane", [dispatch, hold, toClaude, release(hold, claude)], []],
  ["a move onto a held lane", [dispatch, holdRecord(claude, "No."), toClaude], "unverifiable"],
])("%s", (_name, records, expected) => {
  expect(outcome(chainOf(...records))).toEqual(expected);
});

/** These records, followed by the operator's repair. */
const repaired = (records: object[], target: LaneTarget, changes: object = {}) => {
  // The repair stores the hash and length of this chain, so the same records must stand before it
  // when the chain is built again.
  const chain = chainOf(...records);
  const repair = repairRecord(target, "Hold all.", chain, evaluateLaneControls(chain));
  return chainOf(...records, { ...repair, ...changes });
};

test("a repair holds every lane that may have been held", () => {
  const other = holdRecord(lane("kimi", "TASK-0003"), "Busy.");
  const broken = [other, { ...hold, level: "NONE" }, holdRecord(lane("gemini"), "Lost.")];
  const chain = repaired(broken, claude);
  const lanes = deriveHeldLanes(chain);
  // Kimi was held by a valid record, codex is named by the invalid one, gemini was held after it,
  // and claude is the lane named by the operator. The order is by lane id.
  expect(lanes.map(({ laneId }) => laneId)).toEqual([
    "claude::TASK-0007",
    "codex::TASK-0007",
    "gemini::TASK-0007",
    "kimi::TASK-0003",
  ]);
  const repairId = chain.at(-1)?.id;
  for (const { id, reason, chainPosition } of lanes) {
    expect(id.startsWith(`${repairId}::`)).toBe(true);
    // Three records stand before the repair, so the repair is number 4, and its reason replaces
    // those of the older holds.
    expect({ reason, chainPosition }).toEqual({ reason: "Hold all.", chainPosition: 4 });
  }

  const codexHold = findHeldLane(lanes, "task-0007", "Codex");
  if (!codexHold) throw new Error("not held");
  const after = chainOf(...chain, releaseRecord(codex, codexHold, "Checked."));
  expect(deriveHeldLanes(after)).toHaveLength(3);
});

// A repair must match what the reader works out for itself. With a numeric task id the record
// names no exact lane, so nobody can say which lane to hold. With `badLevel`, codex and claude are
// expected, and an empty list leaves both out.
test.each<[string, object[], object]>([
  ["nothing was wrong", [hold], {}],
  ["a record names no lane", [{ ...hold, taskId: 7 }], {}],
  ["another count", [badLevel], { invalidRecordCount: 2 }],
  ["another last record", [badLevel], { repairedThroughChainHash: "0".repeat(64) }],
  ["a lane left out", [badLevel], { recoveredHolds: [] }],
])("a repair doesn't count when %s", (_name, records, changes) => {
  expect(outcome(repaired(records, claude, changes))).toBe("unverifiable");
});

test("without an agent, a hold on any lane of the task counts", () => {
  const lanes = deriveHeldLanes(chainOf(hold));
  expect(findHeldLane(lanes, "TASK-0007")?.id).toBe(hold.id);
  expect(findHeldLane(lanes, "TASK-0007", "claude")).toBeUndefined();
  expect(findHeldLane(lanes, "TASK-0008")).toBeUndefined();
});
