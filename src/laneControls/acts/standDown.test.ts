/*
 * Checks both edges of the allowed length, with surrounding spaces that must not count towards it.
 */
import { expect, test } from "vitest";
import { standDownReasonError } from "./standDown.js";

test("takes a reason of 12 to 4,000 characters", () => {
  const lengths = [0, 11, 12, 4000, 4001];
  expect(lengths.map((length) => standDownReasonError(` ${"x".repeat(length)} `) === null)).toEqual(
    [false, false, true, true, false],
  );
});
