import { expect, test } from "vitest";
import { runRecord } from "./testing/runRecord.js";
import { keepQuiet } from "./useQuietRuns.js";

test("output alone changes nothing, the first piece of it and an end do", () => {
  const live = runRecord("r", { status: "running", exitCode: null, childBytes: 0 });
  const writing = { ...live, childBytes: 10, tail: "first" };
  const held = [runRecord("old"), live];
  const after = keepQuiet(held, [runRecord("old"), writing]);
  expect(after[0]).toBe(held[0]);
  expect(after[1]).toBe(writing);
  expect(keepQuiet(after, [runRecord("old"), { ...writing, childBytes: 99, tail: "more" }])).toBe(
    after,
  );
  expect(keepQuiet(after, [{ ...writing, status: "exited" }])).toHaveLength(1);
});
