// @vitest-environment jsdom
import { act, renderHook } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { RunRecord } from "../../common/runs/runs.js";
import { runRecord } from "./testing/runRecord.js";
import { useAgentRuns } from "./useAgentRuns.js";

/**
 * Set when the hook subscribes, so a test can push only after rendering it.
 */
let push: (run: RunRecord) => void;
/**
 * One entry for each list request, in order. A request stays open until the test answers it or
 * makes it fail.
 */
let reads: { folder: string | undefined; answer(runs: RunRecord[]): void; fail(): void }[];

beforeEach(() => {
  // Must come before the hook is rendered, so that its two-second interval runs on the fake clock.
  vi.useFakeTimers();
  reads = [];
  vi.stubGlobal("tavrin", {
    onRunEvent(callback: typeof push) {
      push = callback;
      return () => {};
    },
    listAgentRuns: (folder?: string) =>
      new Promise((answer, reject) => {
        // Carries the prefix that Electron puts before an error from the main process. The hook
        // should show only the last sentence.
        const fail = () =>
          reject(new Error("Error invoking remote method 'run:list': Error: The disk is gone."));
        reads.push({ folder, answer, fail });
      }),
  });
});
afterEach(() => {
  vi.unstubAllGlobals();
  vi.useRealTimers();
});

/**
 * The tail tells whether a record came from a push or from a read.
 */
const shownRuns = (runs: readonly RunRecord[]) => runs.map(({ runId, tail }) => `${runId}:${tail}`);

test("a run pushed while the list is read stays, and one pushed before gives way", async () => {
  const { result } = renderHook(() => useAgentRuns("/a"));
  await act(async () => reads[0]?.answer([runRecord("r-1"), runRecord("r-2")]));
  // Arrives before the second read starts, which the timer does on the next line. The push after
  // that falls within the read.
  act(() => push(runRecord("r-1", { tail: "before", observedAtMs: 6000 })));
  await act(async () => vi.advanceTimersByTime(2000));
  act(() => push(runRecord("r-2", { tail: "meanwhile", observedAtMs: 7000 })));

  await act(async () =>
    reads[1]?.answer([runRecord("r-1", { tail: "read" }), runRecord("r-2", { tail: "read" })]),
  );

  // Order of arrival decides here, not the observation time: the read's r-1 carries 5000 and still
  // replaces the pushed one from 6000.
  expect(shownRuns(result.current.runRecords)).toEqual(["r-1:read", "r-2:meanwhile"]);
});

test("another board's late answer is never shown, and no second read starts beside one", async () => {
  const { result, rerender } = renderHook(({ folder }) => useAgentRuns(folder), {
    initialProps: { folder: "/a" },
  });
  // Five intervals pass while the first read is open, and none may start another. The new folder
  // reads at once, because it has its own reading flag.
  await act(async () => vi.advanceTimersByTime(10_000));
  rerender({ folder: "/b" });
  expect(reads.map(({ folder }) => folder)).toEqual(["/a", "/b"]);

  // The change of folder has ended the first follower, so its answer is dropped and the new board
  // still counts as unread.
  await act(async () => reads[0]?.answer([runRecord("r-a")]));
  expect(result.current).toMatchObject({ runRecords: [], runListObserved: false });
  await act(async () => reads[1]?.answer([runRecord("r-b")]));
  expect(result.current).toMatchObject({ runRecords: [{ runId: "r-b" }], runListObserved: true });
});

test("a failed read keeps the last list and says why, until one succeeds", async () => {
  const { result } = renderHook(() => useAgentRuns("/a"));
  await act(async () => reads[0]?.answer([runRecord("r-1")]));
  const { runRecords, lastSnapshotAt } = result.current;

  await act(async () => vi.advanceTimersByTime(2000));
  await act(async () => reads[1]?.fail());
  // A failure writes only the error. The snapshot time stays at the first read though the clock
  // moved on two seconds.
  expect(result.current).toMatchObject({ lastSnapshotAt, error: "The disk is gone." });
  expect(result.current.runRecords).toBe(runRecords);

  // Starts a read without waiting for the interval.
  act(() => result.current.refresh());
  await act(async () => reads[2]?.answer([runRecord("r-1", { observedAtMs: 9000 })]));
  expect(result.current.error).toBeNull();
  // The later observation time alone doesn't replace a run that has ended, so even the array is
  // the same object and nothing depending on it recomputes.
  expect(result.current.runRecords).toBe(runRecords);
});

test("without the desktop application it reads nothing and says so", () => {
  // Replaces the bridge from the setup before rendering, because the hook looks for it when its
  // effect runs.
  vi.stubGlobal("tavrin", undefined);
  const { result } = renderHook(() => useAgentRuns("/a"));
  expect(result.current.error).toBe("The desktop run bridge is unavailable.");
});
