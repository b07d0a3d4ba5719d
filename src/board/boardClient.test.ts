/*
 * Tests of the board client against a bridge made of mocks, with no real folder, git or clock
 * behind it. Scans answer from `boards`, and the record comes from `record()` unless a test queues
 * another answer for one call. A typical test opens a folder, changes `boards` or a mock, moves
 * the fake clock, and then compares the client's state with what the page should show. The setup
 * before each test makes a new client and empties the stored values, so no board carries over from
 * one test to the next.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type { OpsSnapshot } from "../../common/board/opsSnapshot.js";
import type { QueueScanRequest, QueueScanResult } from "../../common/board/packet/queueScan.js";
import type { BoardChangedPayload, TavrinBridge } from "../../common/bridge.js";
import { RefusalError } from "../../common/lib/refusals.js";
import { savedBoardFolderPath } from "../lib/bridge.js";
import { type BoardClient, createBoardClient } from "./boardClient.js";

/**
 * The boards by folder, each with the texts of its files by name. A folder without an entry can't
 * be read.
 */
let boards: Record<string, Record<string, string>>;
let client: BoardClient;
let bridge: TavrinBridge;
/**
 * The callbacks of the folder watches that haven't been ended, so its length is the number of
 * active watches.
 */
let watchers: ((change: BoardChangedPayload) => void)[];
/**
 * `facts` is spread last and replaces whole fields: a test that passes `signalIngest` must give
 * `signalsAppended` again. Because of the cast, the compiler doesn't report fields that are absent
 * here.
 */
const record = (facts: object = {}) =>
  ({
    signalIngest: { signalsAppended: 0 },
    eventChain: { status: "verified" },
    ...{ laneControlIntegrity: "verified", laneAssignments: [], heldLanes: [] },
    ...{ openLaneDispatches: [], latestLaneReturns: [], changeRequests: [] },
    ...{
      acceptedTasks: [],
      outdatedAccepts: [],
      promotions: [],
      formerAssignees: [],
      pausedTasks: [],
      taskTimes: {},
      observedReturns: {},
    },
    ...facts,
  }) as unknown as OpsSnapshot;

/**
 * The text of a file serves as its own hash. A file whose text the client already has comes back
 * without `content`, so the client must take that packet from those it holds.
 */
const scanBoardFolder = vi.fn(
  async (folderPath: string, { known }: QueueScanRequest = {}): Promise<QueueScanResult> => {
    const files = boards[folderPath];
    if (!files) throw new Error("scanFolder: cannot read queue directory: ENOENT");
    const packets = Object.entries(files).map(([filename, content]) => ({
      ...{ path: filename, filename, sha256: content, mtimeMs: 1, size: 1 },
      ...(known?.[filename] !== content && { content }),
    }));
    return { folderPath, queuePath: folderPath, packets, errors: [] };
  },
);
/**
 * Each call makes a new object with equal contents. A test that finds the same object after a
 * second read therefore proves that the client kept the earlier one.
 */
const readOpsSnapshot = vi.fn(async (_folder: string) => record());

beforeEach(() => {
  vi.useFakeTimers();
  localStorage.clear();
  boards = { "/a": { "TASK-1-a.md": "# TASK-1 - A" }, "/b": { "TASK-2-b.md": "# TASK-2 - B" } };
  watchers = [];
  // Only the operations that these tests need are present. Code that calls another one fails,
  // since it is undefined despite the cast.
  const operations: Partial<TavrinBridge> = {
    scanBoardFolder,
    readOpsSnapshot,
    loadWendrelLinks: async () => null,
    watchBoardFolder(_folder, callback) {
      watchers.push(callback);
      return () => void watchers.splice(watchers.indexOf(callback), 1);
    },
    // Writes nothing to `boards`. A test that expects a new task to appear must add its file
    // itself.
    createTask: async () => ({ filePath: "", filename: "", hash: "new" }),
  };
  bridge = operations as TavrinBridge;
  client = createBoardClient(() => bridge);
});

afterEach(() => {
  // Disconnecting clears the poll interval, which was set on the fake clock, so this comes before
  // the real timers return.
  client.getState().disconnect();
  vi.useRealTimers();
  // Clears the recorded calls but keeps the implementations, which the mocks shared by all tests
  // still need.
  vi.clearAllMocks();
});

/**
 * Reads the state anew at each call, and from the client that is assigned at that moment, because
 * some tests replace it.
 */
const board = () => client.getState();
const titles = () => board().packets.map(({ title }) => title);
const task = { title: "", objective: "", owner: "", reviewer: "", governor: "" };

/** Delays the answer to the next call until the returned function is called. */
function holdNext<Args extends unknown[], Answer>(
  operation: ReturnType<typeof vi.fn<(...args: Args) => Promise<Answer>>>,
): () => void {
  let release = () => {};
  const released = new Promise<void>((resolve) => {
    release = resolve;
  });
  const answer = operation.getMockImplementation();
  operation.mockImplementationOnce(async (...args) => {
    if (!answer) throw new Error("no answer");
    // The answer is computed before the wait, so it shows the files as they were at the request,
    // even if the test changes them before the release.
    const given = await answer(...args);
    await released;
    return given;
  });
  return () => release();
}

it("opens the last board, and keeps the objects of unchanged tasks", async () => {
  // Opening the folder also saves its path, which is what `start()` of the second client reads.
  await board().scan("/a", { connect: true });
  client = createBoardClient(() => bridge);
  client.start();
  await vi.advanceTimersByTimeAsync(0);
  const { packets, opsSnapshot, packetsById } = board();
  expect(titles()).toEqual(["A"]);
  await board().refresh();
  expect(board()).toMatchObject({ isLoading: false, isRefreshing: false, error: null });
  expect([board().packets, board().opsSnapshot, board().packetsById]).toEqual([
    packets,
    opsSnapshot,
    packetsById,
  ]);
  expect(board().packets).toBe(packets);
  expect(board().opsSnapshot).toBe(opsSnapshot);
});

it("finds the last board again when its disk comes later", async () => {
  const { "/a": files = {} } = boards;
  await board().scan("/a", { connect: true });
  boards = {};
  client = createBoardClient(() => bridge);
  client.start();
  // The first attempt fails at once, and the silent retries at 8 and 16 seconds fail too. They
  // leave the first error on screen.
  await vi.advanceTimersByTimeAsync(20_000);
  expect(board()).toMatchObject({ folderPath: null, isLoading: false });
  expect(board().error).toContain("ENOENT");
  boards = { "/a": files };
  // The clock goes from 20 to 28 seconds, which includes the retry at 24.
  await vi.advanceTimersByTimeAsync(8000);
  expect(titles()).toEqual(["A"]);
  expect(board()).toMatchObject({ folderPath: "/a", isLoading: false, error: null });
});

it("reads once after several changes, and ignores those of other boards", async () => {
  await board().scan("/a");
  scanBoardFolder.mockClear();
  const change = (folderPath: string) =>
    watchers[0]?.({ folderPath, at: "now" } as BoardChangedPayload);
  change("/b");
  for (let n = 0; n < 5; n += 1) {
    change("/a");
    await vi.advanceTimersByTimeAsync(100);
  }
  // The changes come at 0, 100, 200, 300 and 400 ms, and each one restarts the wait of 500 ms. The
  // loop ends at 500, so the read is due at 900: 399 ms more is just too early.
  await vi.advanceTimersByTimeAsync(399);
  expect(scanBoardFolder).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1);
  expect(scanBoardFolder).toHaveBeenCalledTimes(1);
  expect(board()).toMatchObject({ externalChangeCount: 5, lastChangedAt: "now" });
  // This second scan is the regular poll, due 30 seconds after the board was opened. The clock now
  // reaches 30.9 seconds.
  await vi.advanceTimersByTimeAsync(30_000);
  expect(scanBoardFolder).toHaveBeenCalledTimes(2);
});

it("ignores late answers for a board that was closed", async () => {
  await board().scan("/a");
  const answerA = holdNext(scanBoardFolder);
  const refreshed = board().refresh();
  // Only the refresh of "/a" is held, so "/b" opens completely before the older answer arrives.
  await board().scan("/b", { connect: true });
  answerA();
  await refreshed;
  expect(board().folderPath).toBe("/b");
  expect(titles()).toEqual(["B"]);

  const answerB = holdNext(scanBoardFolder);
  const again = board().refresh();
  board().disconnect();
  answerB();
  await again;
  expect(board()).toMatchObject({ folderPath: null, packets: [] });
  expect(savedBoardFolderPath()).toBeNull();
  // Opening "/b" ended the watch of "/a", and disconnecting ended that of "/b".
  expect(watchers).toEqual([]);
});

it("keeps showing the board when another can't be opened or a read fails", async () => {
  await board().scan("/a");
  expect(await board().scan("/gone", { connect: true })).toBe(false);
  expect(board()).toMatchObject({ folderPath: "/a", isLoading: false });
  expect(board().error).toContain("ENOENT");
  const { "/a": files = {} } = boards;
  delete boards["/a"];
  await board().refresh();
  expect(board().error).toContain("ENOENT");
  expect(titles()).toEqual(["A"]);
  // The old watcher no longer reports anything.
  const before = watchers[0];
  boards["/a"] = files;
  // The failed refresh shortened the poll from 30 to 8 seconds, so this step contains one read.
  // Its success after an error makes the client watch the folder again.
  await vi.advanceTimersByTimeAsync(8000);
  expect(board().error).toBeNull();
  expect(watchers).toHaveLength(1);
  expect(watchers[0]).not.toBe(before);
});

it("shows a new task while the record waits for another task's copy", async () => {
  await board().scan("/a");
  const answer = holdNext(readOpsSnapshot);
  Object.assign(boards["/a"] ?? {}, { "TASK-3-c.md": "# TASK-3 - C" });
  const written = board().createTask(task);
  // A refresh waits 2 seconds for the record and then shows the queue without it. Until then
  // `written` stays pending.
  await vi.advanceTimersByTimeAsync(2_000);
  await written;
  expect(titles()).toEqual(["A", "C"]);
  // A record read is already held up, so this write shows the queue at once, without another 2
  // seconds of waiting.
  await board().createTask(task);
  expect(readOpsSnapshot).toHaveBeenCalledTimes(2);
  answer();
  await vi.advanceTimersByTimeAsync(0);
  // One more read starts, because somebody asked for one meanwhile.
  expect(readOpsSnapshot).toHaveBeenCalledTimes(3);
});

it("shows a return together with the State it leads to", async () => {
  await board().scan("/a");
  const seen: string[] = [];
  client.subscribe(({ packets }) => seen.push(...packets.map(({ rawMarkdown }) => rawMarkdown)));
  boards["/a"] = { "TASK-1-a.md": "returned, old State" };
  readOpsSnapshot.mockImplementationOnce(async () => {
    // The file changes while the record is being read. Because the record reports an appended
    // signal, the queue is scanned again before anything is shown, and the text in between never
    // reaches a subscriber.
    boards["/a"] = { "TASK-1-a.md": "returned" };
    return record({ signalIngest: { signalsAppended: 1 } });
  });
  await board().refresh();
  expect(new Set(seen)).toEqual(new Set(["# TASK-1 - A", "returned"]));
});

it("reads the record again at once while many returns are still to be taken in", async () => {
  await board().scan("/a");
  readOpsSnapshot.mockClear();
  const partly = { signalIngest: { signalsAppended: 4, complete: false } };
  // Two partial answers each start another read, and the third gets the default record with
  // nothing appended, which ends the chain.
  readOpsSnapshot.mockResolvedValueOnce(record(partly)).mockResolvedValueOnce(record(partly));
  await board().refresh();
  await vi.advanceTimersByTimeAsync(0);
  expect(readOpsSnapshot).toHaveBeenCalledTimes(3);
});

it("believes that a task is accepted only if the record shows it, and refutes it only with a newer record", async () => {
  const state = (word: string) => {
    boards["/a"] = { "TASK-1-a.md": `# TASK-1 - A\nState: ${word}` };
  };
  const shown = () =>
    board().packets.map(({ state, unprovenAccept }) => [state, unprovenAccept?.isRefuted]);
  state("RETURNED");
  await board().scan("/a");
  state("AUDITED");
  const answer = holdNext(readOpsSnapshot);
  const refreshed = board().refresh();
  await vi.advanceTimersByTimeAsync(2_000);
  await refreshed;
  // The newest record was requested before the file said AUDITED, so it can't refute the claim
  // yet.
  expect(shown()).toEqual([["RETURNED_UNREVIEWED", false]]);
  answer();
  await vi.advanceTimersByTimeAsync(0);
  // The held record was requested after the changed file had been scanned, so its silence about
  // the task now counts.
  expect(shown()).toEqual([["RETURNED_UNREVIEWED", true]]);
  const { packets } = board();
  await board().refresh();
  expect(board().packets).toBe(packets);

  // An acceptance time without an entry in `acceptedTasks` lifts the refutation, but doesn't prove
  // the State.
  const taskTimes = { "TASK-1": { last: "", accepted: "2026-03-02T09:00:00.000Z" } };
  readOpsSnapshot.mockResolvedValueOnce(record({ taskTimes }));
  await board().refresh();
  expect(shown()).toEqual([["RETURNED_UNREVIEWED", false]]);

  const acceptedTasks = [{ taskId: "TASK-1", chainPosition: 3 }];
  readOpsSnapshot.mockResolvedValueOnce(record({ acceptedTasks }));
  await board().refresh();
  expect(shown()).toEqual([["AUDITED", undefined]]);
});

it("shows an action only when the packet contains it too", async () => {
  const accepted = { "TASK-1-a.md": "# TASK-1 - A\nState: AUDITED" };
  const acceptedTasks = [{ taskId: "TASK-1", chainPosition: 3 }];
  boards["/a"] = accepted;
  readOpsSnapshot.mockResolvedValueOnce(record({ acceptedTasks }));
  await board().scan("/a");
  const seen = new Set<string>();
  client.subscribe(({ packets }) => {
    for (const { state } of packets) seen.add(state);
  });
  readOpsSnapshot.mockImplementationOnce(async () => {
    // The new record no longer lists the task as accepted, while the packet scanned just before
    // still says AUDITED. Without a second scan, subscribers would briefly see a corrected State
    // such as RETURNED_UNREVIEWED.
    boards["/a"] = { "TASK-1-a.md": "# TASK-1 - A\nState: IN_PROGRESS" };
    return record();
  });
  await board().refresh();
  expect([...seen]).toEqual(["AUDITED", "IN_PROGRESS"]);
});

it("keeps the last snapshot only if the record is busy", async () => {
  await board().scan("/a");
  const { opsSnapshot } = board();
  readOpsSnapshot.mockRejectedValueOnce(new RefusalError("EVENT_LOCK_BUSY", "The record is busy."));
  await board().refresh();
  expect(board().opsSnapshot).toBe(opsSnapshot);
  expect(board().opsError).toBe("The record is busy.");
  readOpsSnapshot.mockRejectedValueOnce(new Error("no"));
  await board().refresh();
  // A failed record read is reported in `opsError` alone. `error` is for a queue that can't be
  // read.
  expect(board()).toMatchObject({ opsSnapshot: null, opsError: "no", error: null });
});

it("refuses to write without a board", async () => {
  await expect(board().createTask(task)).rejects.toThrow("No board folder connected");
});

it("checks for changes more often while that is requested", async () => {
  await board().scan("/a");
  scanBoardFolder.mockClear();
  const end = client.followClosely();
  await vi.advanceTimersByTimeAsync(16_000);
  expect(scanBoardFolder).toHaveBeenCalledTimes(2);
  end();
  // Ending the request restarts the poll at 30 seconds from now, so 29 seconds bring no further
  // scan.
  await vi.advanceTimersByTimeAsync(29_000);
  expect(scanBoardFolder).toHaveBeenCalledTimes(2);
});

it("answers a request for the record with a read that began afterwards", async () => {
  await board().scan("/a");
  const answer = holdNext(readOpsSnapshot);
  void board().refresh();
  // Lets the refresh get as far as its held record read, so that the request below comes while
  // that read is running.
  await vi.advanceTimersByTimeAsync(0);
  const asked = board().readRecord();
  readOpsSnapshot.mockImplementationOnce(async () => record({ inboxRoot: "new" }));
  answer();
  await expect(asked).resolves.toMatchObject({ inboxRoot: "new" });
  readOpsSnapshot.mockRejectedValueOnce(new Error("The folder is gone."));
  await expect(board().readRecord()).rejects.toThrow("The folder is gone.");
});
