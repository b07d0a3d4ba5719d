import { createStore, type StoreApi } from "zustand/vanilla";
import { isLiveStatus, type RunRecord } from "../../common/runs/runs.js";
import { getTavrinBridge } from "../lib/bridge.js";
import { plainErrorText } from "../lib/errorTexts.js";
import {
  isRunRecordShape,
  keepEnded,
  keepQuiet,
  mergeRunRecord,
  mergeRunRecords,
  runsForBoard,
  untilReturnIsRead,
} from "./runRecords.js";
import { reportEndedRuns } from "./runUsageEvents.js";
import { runListTexts } from "./unreadableRuns.js";

/**
 * The runs known to the page. All components use this store, so that they never contradict each
 * other.
 */
export interface Runs {
  /** The open board. Its earlier runs are in the list too. */
  folder: string | null;
  /** The runs of all boards, in no particular order. */
  records: readonly RunRecord[];
  /**
   * The open board's runs, newest first. Their objects don't change when only the output does,
   * because an agent may print constantly and lists of tasks don't show that.
   */
  boardRuns: readonly RunRecord[];
  /** The list was read. Before that, a missing run doesn't mean that the task has none. */
  observed: boolean;
  lastSnapshotAt: number | null;
  /** Why the last read failed, or which parts it couldn't read. */
  error: string | null;
}

export interface RunStore extends StoreApi<Runs> {
  /** Starts following the runs. Later calls do nothing. */
  start(): void;
  /** Reads the list now. */
  refresh(): void;
}

const READ_EVERY_MS = 2000;
/**
 * Changes are collected for this long, because an agent that prints constantly causes thousands of
 * events per second.
 */
const TAKE_IN_EVERY_MS = 100;

const NO_RUNS: Runs = {
  folder: null,
  records: [],
  boardRuns: [],
  observed: false,
  lastSnapshotAt: null,
  error: null,
};

interface FollowedBoard {
  folderPath: string | null;
  readRecord(): Promise<unknown>;
}

/** Reads the runs regularly, and adds the changes that the main process sends in between. */
export function createRunStore(board: StoreApi<FollowedBoard>): RunStore {
  const store = createStore<Runs>()(() => NO_RUNS);
  let isStarted = false;
  let isReading = false;
  let isReadDue = false;
  /** The newest data of each run that changed and hasn't been added yet. */
  const pushed = new Map<string, RunRecord>();
  /**
   * Runs that changed after the current read began, so that their data is newer than its answer.
   */
  const newerThanRead = new Set<string>();
  let pause: ReturnType<typeof setTimeout> | undefined;
  /** Runs whose return the page has read from the board, or is reading. */
  const returns = new Map<string, "reading" | "read">();

  /**
   * A run that has just returned counts as running until the page has read the board again. Without
   * that, each good run would look for a moment like one that brought nothing back.
   */
  function untilBoardIsRead(run: RunRecord): RunRecord {
    const { runId, status, returnLane } = run;
    if (!returnLane || isLiveStatus(status)) return run;
    const { boardRuns } = store.getState();
    const wasLive = boardRuns.some((held) => held.runId === runId && isLiveStatus(held.status));
    if (!returns.has(runId) && wasLive) {
      returns.set(runId, "reading");
      const release = () => {
        returns.set(runId, "read");
        refresh();
      };
      board.getState().readRecord().then(release, release);
    }
    return returns.get(runId) === "reading" ? { ...run, status: "running" } : run;
  }

  const asKnown = (run: RunRecord) => untilBoardIsRead(untilReturnIsRead(run));

  function change({ records, ...next }: Partial<Runs>): void {
    const held = store.getState();
    const folder = next.folder === undefined ? held.folder : next.folder;
    if (!records || records === held.records) {
      store.setState(next);
      return;
    }
    const boardRuns = keepQuiet(held.boardRuns, runsForBoard(records, folder));
    store.setState({ ...next, records, boardRuns });
    reportEndedRuns(records);
  }

  function takeInPushed(): void {
    if (pushed.size === 0) return;
    const runs = [...pushed.values()];
    pushed.clear();
    change({ records: runs.reduce(mergeRunRecord, store.getState().records) });
  }

  function hearPush(run: RunRecord): void {
    if (!isRunRecordShape(run)) return;
    pushed.set(run.runId, asKnown(run));
    newerThanRead.add(run.runId);
    if (pause !== undefined) return;
    // The first change after a quiet time is added immediately.
    takeInPushed();
    pause = setTimeout(function next() {
      pause = pushed.size > 0 ? setTimeout(next, TAKE_IN_EVERY_MS) : undefined;
      takeInPushed();
    }, TAKE_IN_EVERY_MS);
  }

  async function read(): Promise<void> {
    const bridge = getTavrinBridge();
    if (!bridge || isReading) return;
    isReading = true;
    isReadDue = false;
    newerThanRead.clear();
    const { folder } = store.getState();
    try {
      const answer: unknown = await bridge.listAgentRuns(folder ?? undefined);
      if (store.getState().folder === folder) takeInList(answer);
    } catch (error) {
      change({ error: plainErrorText(error) || runListTexts.headline });
    }
    isReading = false;
    if (isReadDue) void read();
  }

  function takeInList(answer: unknown): void {
    takeInPushed();
    if (!Array.isArray(answer)) {
      change({ error: runListTexts.notAList(answer) });
      return;
    }
    const { records: held } = store.getState();
    const listed = answer.filter(isRunRecordShape).map(asKnown);
    const unreadable = answer.length - listed.length;
    change({
      records: keepEnded(held, mergeRunRecords(listed, held, newerThanRead)),
      observed: true,
      lastSnapshotAt: Date.now(),
      error: unreadable > 0 ? runListTexts.recordsUnreadable(unreadable, answer.length) : null,
    });
  }

  function refresh(): void {
    isReadDue = isReading;
    void read();
  }

  /** Keeps the runs of this session, and removes the earlier runs of the previous board. */
  function openBoard(folder: string | null): void {
    if (folder === store.getState().folder) return;
    const records = store.getState().records.filter(({ historical }) => !historical);
    change({ ...NO_RUNS, folder, records });
    refresh();
  }

  return {
    ...store,
    refresh,
    start() {
      if (isStarted) return;
      isStarted = true;
      const bridge = getTavrinBridge();
      if (!bridge) {
        change({ error: "The desktop run bridge is unavailable." });
        return;
      }
      change({ folder: board.getState().folderPath });
      board.subscribe(({ folderPath }) => openBoard(folderPath));
      bridge.onRunEvent(hearPush);
      setInterval(() => void read(), READ_EVERY_MS);
      void read();
    },
  };
}
