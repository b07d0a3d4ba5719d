import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createStore } from "zustand/vanilla";
import type { RunRecord } from "../../common/runs/runs.js";
import { createRunStore, type RunStore } from "./runStore.js";
import { runRecord } from "./testing/runRecord.js";

let push: (run: RunRecord) => void;
let reads: { folder: string | undefined; answer(runs: unknown): void; fail(): void }[];
const openBoard = () =>
  createStore<{ folderPath: string | null; readRecord(): Promise<unknown> }>()(() => ({
    folderPath: "/a",
    readRecord: () => new Promise((resolve) => boardReads.push(resolve)),
  }));
let boardReads: ((record: unknown) => void)[];
let board: ReturnType<typeof openBoard>;
let runs: RunStore;

beforeEach(() => {
  vi.useFakeTimers();
  reads = [];
  boardReads = [];
  vi.stubGlobal("window", {
    tavrin: {
      onRunEvent: (callback: typeof push) => {
        push = callback;
      },
      listAgentRuns: (folder?: string) =>
        new Promise((answer, reject) => {
          const fail = () =>
            reject(new Error("Error invoking remote method 'run:list': Error: The disk is gone."));
          reads.push({ folder, answer, fail });
        }),
    },
  });
  board = openBoard();
  runs = createRunStore(board);
  runs.start();
});
afterEach(() => {
  vi.unstubAllGlobals();
  vi.useRealTimers();
});

const answerRead = async (at: number, answer: unknown) => {
  reads[at]?.answer(answer);
  await vi.advanceTimersByTimeAsync(0);
};
const shown = () => runs.getState().records.map(({ runId, tail }) => `${runId}:${tail}`);

test("keeps data that arrived while the list was read, and replaces older data", async () => {
  await answerRead(0, [runRecord("r-1"), runRecord("r-2")]);
  push(runRecord("r-1", { tail: "before", observedAtMs: 6000 }));
  await vi.advanceTimersByTimeAsync(2000);
  push(runRecord("r-2", { tail: "meanwhile", observedAtMs: 7000 }));
  push(runRecord("r-2", { tail: "last", observedAtMs: 7001 }));

  await answerRead(1, [runRecord("r-1", { tail: "read" }), runRecord("r-2", { tail: "read" })]);
  expect(shown()).toEqual(["r-1:read", "r-2:last"]);
});

test("updates the store at most ten times a second, with the newest data", async () => {
  await answerRead(0, []);
  let changes = 0;
  runs.subscribe(() => {
    changes += 1;
  });
  for (let count = 1; count <= 3500; count += 1) {
    push(runRecord(`r-${count % 2}`, { tail: String(count) }));
    if (count % 10 === 0) vi.advanceTimersByTime(3);
  }
  expect(changes).toBeLessThan(13);
  vi.advanceTimersByTime(100);
  expect(shown().sort()).toEqual(["r-0:3500", "r-1:3499"]);
});

test("removes the runs of the previous board, and reads the new board's list at once", async () => {
  const earlier = runRecord("r-a", { boardFolderPath: "/a", historical: true });
  await answerRead(0, [earlier, runRecord("r-now", { boardFolderPath: "/a" })]);
  expect(runs.getState().boardRuns).toHaveLength(2);

  await vi.advanceTimersByTimeAsync(2000);
  board.setState({ folderPath: "/b" });
  expect(runs.getState()).toMatchObject({ boardRuns: [], observed: false });
  expect(shown()).toEqual(["r-now:"]);
  await answerRead(1, [earlier]);
  expect(runs.getState().observed).toBe(false);

  expect(reads.map(({ folder }) => folder)).toEqual(["/a", "/a", "/b"]);
  await answerRead(2, [runRecord("r-b", { boardFolderPath: "/b" })]);
  expect(runs.getState()).toMatchObject({ boardRuns: [{ runId: "r-b" }], observed: true });
});

test("a failed read keeps the last list and says why, until one succeeds", async () => {
  await answerRead(0, [runRecord("r-1")]);
  const { records, lastSnapshotAt } = runs.getState();
  // No second read starts while one is running.
  await vi.advanceTimersByTimeAsync(10_000);
  expect(reads).toHaveLength(2);
  reads[1]?.fail();
  await vi.advanceTimersByTimeAsync(0);
  expect(runs.getState()).toMatchObject({ lastSnapshotAt, error: "The disk is gone." });

  runs.refresh();
  await answerRead(2, "no");
  expect(runs.getState().error).toBe("The run list came back as a string, not a list.");
  runs.refresh();
  await answerRead(3, [runRecord("r-1", { observedAtMs: 9000 }), { runId: "b" }]);
  expect(runs.getState().error).toBe("1 of 2 run records in the list could not be read.");
  runs.refresh();
  await answerRead(4, [runRecord("r-1", { observedAtMs: 9001 })]);
  expect(runs.getState().error).toBeNull();
  expect(runs.getState().records).toBe(records);
});

test("a run ends when the page has read its return from the board, and not before", async () => {
  const ended = runRecord("r", { boardFolderPath: "/a", status: "exited", awaitsReturn: true });
  await answerRead(0, [ended]);
  expect(runs.getState().records).toMatchObject([{ status: "running" }]);
  push({ ...ended, tail: "Sorted" });
  expect(runs.getState().records).toMatchObject([{ status: "running", tail: "Sorted" }]);
  const returned = { ...ended, awaitsReturn: undefined, returnLane: "agent-direct" } as const;
  push(returned);
  vi.advanceTimersByTime(200);
  expect(runs.getState().records).toMatchObject([
    { status: "running", returnLane: "agent-direct" },
  ]);
  expect(boardReads).toHaveLength(1);
  boardReads[0]?.(null);
  await vi.advanceTimersByTimeAsync(0);
  await answerRead(1, [returned]);
  expect(runs.getState().records).toMatchObject([{ status: "exited" }]);
});

test("keeps the objects of runs when only their output grows", async () => {
  const live = { boardFolderPath: "/a", status: "running", exitCode: null } as const;
  await answerRead(0, [runRecord("r", { ...live, childBytes: 0 })]);
  const boardRunsAfter = (changes: Partial<RunRecord>) => {
    push(runRecord("r", { ...live, ...changes }));
    vi.advanceTimersByTime(200);
    return runs.getState().boardRuns;
  };
  const writing = boardRunsAfter({ childBytes: 10, tail: "first" });
  expect(writing).toMatchObject([{ tail: "first" }]);
  expect(boardRunsAfter({ childBytes: 99, tail: "more" })).toBe(writing);
  expect(boardRunsAfter({ childBytes: 99, status: "exited" })).toMatchObject([
    { status: "exited" },
  ]);
});
