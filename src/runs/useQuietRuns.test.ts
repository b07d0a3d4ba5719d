/*
 * Checks that output from a working agent doesn't disturb lists that show only its state. The
 * first test compares object identity in the pure function, since an unchanged reference is what
 * lets React skip work. The second counts renders of the hook while records with growing byte
 * counts are pushed.
 */
import { act, renderHook, waitFor } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { runRecord } from "./testing/runRecord.js";
import { stubRuns } from "./testing/stubRuns.js";
import { keepQuiet, useQuietRuns } from "./useQuietRuns.js";

test("output alone changes nothing, the first piece of it and an end do", () => {
  // Zero bytes means nothing was written yet. Going to 10 counts as a change of state, going from
  // 10 to 99 doesn't.
  const live = runRecord("r", { status: "running", exitCode: null, childBytes: 0 });
  const writing = { ...live, childBytes: 10, tail: "first" };
  const held = [runRecord("old"), live];
  const after = keepQuiet(held, [runRecord("old"), writing]);
  // A new object with an equal state gives way to the held one.
  expect(after[0]).toBe(held[0]);
  expect(after[1]).toBe(writing);
  expect(keepQuiet(after, [runRecord("old"), { ...writing, childBytes: 99, tail: "more" }])).toBe(
    after,
  );
  // Each push moves its run to the end.
  expect(keepQuiet(after, [{ ...writing, childBytes: 99 }, runRecord("old")])).toBe(after);
  // A missing run also makes a new list, even if the others were unchanged.
  expect(keepQuiet(after, [{ ...writing, status: "exited" }])).toHaveLength(1);
});

test("agents that only print draw nothing anew", async () => {
  const live = { boardFolderPath: "/board", status: "running", exitCode: null } as const;
  // Both start with output already written, so the pushes below never cross from none to some.
  const runs = ["one", "other"].map((id) => runRecord(id, { ...live, childBytes: 1 }));
  const push = stubRuns(runs);
  let drawn = 0;
  const { result, unmount } = renderHook(() => {
    drawn += 1;
    return useQuietRuns("/board");
  });
  await waitFor(() => expect(result.current.runListObserved).toBe(true));
  const before = drawn;
  // Six rounds with a push for each run, and real time between them for updates to be applied.
  for (let bytes = 2; bytes < 8; bytes += 1) {
    for (const run of runs) push({ ...run, childBytes: bytes });
    await act(() => new Promise((resolve) => setTimeout(resolve, 110)));
  }
  // React may look once more before it trusts that nothing changed.
  expect(drawn - before).toBeLessThanOrEqual(1);
  // Ends the hook while the stubbed bridge is still in place.
  unmount();
  vi.unstubAllGlobals();
});
