/*
 * Checks which texts `othersOrdersOf` finds in a small chain of records about one task, and in
 * what order it gives them.
 */
import { expect, test } from "vitest";
import { chainOf, dispatchOf } from "../lanes/testing/chain.js";
import { othersOrdersOf } from "./othersOrders.js";

const ofTask = { taskId: "TASK-0007", agent: "codex", at: "2026-03-02T10:00:00.000Z" };
const request = { ...ofTask, type: "request_changes" };
const returned = { ...ofTask, type: "agent_signal" };
const steer = { ...ofTask, type: "operator_lane_command", action: "operator_steer" };
const move = { ...ofTask, type: "operator_lane_command", action: "operator_reassign" };

test("somebody else's words are in question as long as an agent could get them as the operator's", () => {
  // The order matters. "Met since." stands before the `RETURNED` signal and is expected nowhere,
  // while the two later requests stay open although a `BLOCKED` signal follows.
  const records = [
    dispatchOf(ofTask.taskId, "codex", { id: "d-1" }),
    { ...request, reason: "Met since." },
    { ...returned, id: "s-1", state: "RETURNED" },
    { ...request, reason: "Sort by name." },
    { ...request, reason: "And by age." },
    { ...steer, id: "n-1", note: "Gone out." },
    { ...steer, id: "n-2", note: "Not yet." },
    dispatchOf(ofTask.taskId, "codex", { id: "d-2", steeringRecordIds: ["n-1"] }),
    { ...returned, id: "s-2", state: "BLOCKED" },
    { ...move, reason: "On leave." },
  ];
  // Positions 1 to 10, so all of these records are somebody else's. What `words` appends comes
  // eleventh and isn't among them.
  const others = new Set(records.map((_, index) => index + 1));
  const words = (...own: object[]) =>
    othersOrdersOf(chainOf(...records, ...own), others).map(({ text }) => text);
  const open = ["Not yet.", "Sort by name.", "And by age.", "Gone out."];
  expect(words()).toEqual([...open, "On leave."]);
  // The operator has given the task to another agent since, for another reason.
  expect(words({ ...move, reason: "Back." })).toEqual(open);
});
