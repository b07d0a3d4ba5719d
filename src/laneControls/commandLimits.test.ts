/*
 * Checks `commandLimit` row by row, for both commands at each stage. The rows for merged work show
 * that the next steps matter too: with `requestChanges` among them, neither command is refused.
 */
import { expect, test } from "vitest";
import type { Stage, StandingAct } from "../../common/board/standing.js";
import { commandLimit } from "./commandLimits.js";

const NEW_TASK = "Create a new task for what should follow.";

/** Which commands a lane can get, and why not. */
test.each<[Stage, StandingAct[], steer: string | null, reassign: string | null]>([
  ["working", [], null, null],
  ["returned", ["accept"], null, null],
  ["accepted", ["merge"], null, "Merge it or request changes first."],
  ["accepted", ["requestChanges"], null, "Merge it or request changes first."],
  ["merged", [], NEW_TASK, NEW_TASK],
  ["merged", ["requestChanges"], null, null],
  ["notChosen", [], NEW_TASK, NEW_TASK],
])("%s work, with %j as next steps", (stage, acts, steer, reassign) => {
  // The order of the commands has to match the last two columns of the table.
  const limits = (["steer", "reassign"] as const).map((it) => commandLimit(it, { stage, acts }));
  expect(limits).toEqual([steer, reassign]);
});
