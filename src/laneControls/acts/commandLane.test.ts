/*
 * Checks the text for queued notes at its turns: nothing, the singular and the plural.
 */
import { expect, test } from "vitest";
import { queuedSteerNotesText } from "./commandLane.js";

test("says how many notes wait for the next dispatch", () => {
  expect([0, 1, 2].map(queuedSteerNotesText)).toEqual([
    null,
    "1 STEER note queued · required at next dispatch",
    "2 STEER notes queued · required at next dispatch",
  ]);
});
