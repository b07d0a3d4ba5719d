import { createStore, type StoreApi } from "zustand/vanilla";
import type { OpsSnapshot } from "../../common/board/opsSnapshot.js";
import type { CreateTaskRequest, CreateTaskResult } from "../../common/board/packet/newTask.js";
import type {
  EvidenceRefRequest,
  EvidenceRefResult,
  PacketEventRequest,
  PacketEventResult,
} from "../../common/board/packetEvents.js";
import type { TavrinBridge } from "../../common/bridge.js";
import { BROWSER_PREVIEW_ENABLED } from "../../common/featureSwitches.js";
import { errorMessageOf } from "../../common/lib/errorMessage.js";
import { BOARD_FOLDER_STORAGE_KEY, getTavrinBridge, savedBoardFolderPath } from "../lib/bridge.js";
import { oneAtATime } from "../lib/oneAtATime.js";
import { writeStored } from "../lib/storedValues.js";
import { type BoardReader, type BoardReading, createBoardReader } from "./boardReader.js";
import { type BoardState, INITIAL_BOARD_STATE } from "./boardState.js";
import {
  createEvidenceKeeper,
  type EvidenceKeeper,
  type EvidenceLinks,
  NO_EVIDENCE_LINKS,
} from "./evidenceLinks.js";
import type { PacketRecord } from "./packetRecord.js";

/** The board that the page shows, and the actions on it. */
export interface Board extends BoardState, EvidenceLinks {
  packetsById: ReadonlyMap<string, PacketRecord>;

  /**
   * Opens a folder, or reads the open one again. With `connect`, the folder becomes a board; pass
   * that only for a folder that the operator chose.
   */
  scan(folderPath: string, options?: { connect?: boolean }): Promise<boolean>;
  /** Lets the operator choose a folder. Null if none was connected. */
  connectFolder(): Promise<string | null>;
  refresh(): Promise<void>;
  /**
   * Reads the record again and waits for it, even if a dispatch keeps it busy for minutes. Throws
   * the reason if it can't be read.
   */
  readRecord(): Promise<OpsSnapshot>;
  disconnect(): void;

  /**
   * Each write throws the main process's refusal, and returns only when the page shows its effect.
   */
  createTask(input: Omit<CreateTaskRequest, "folderPath">): Promise<CreateTaskResult>;
  appendPacketEvent(input: Omit<PacketEventRequest, "boardFolderPath">): Promise<PacketEventResult>;
  appendEvidenceRef(input: Omit<EvidenceRefRequest, "boardFolderPath">): Promise<EvidenceRefResult>;
}

export interface BoardClient extends StoreApi<Board> {
  /** Opens the board that was open last. Later calls do nothing. */
  start(): void;
  /** Checks for changes more often, until the returned function is called. */
  followClosely(): () => void;
  /** Sends a change to the open board, and then reads the board again. */
  write<Answer>(send: BoardChange<Answer>): Promise<Answer>;
  /** Undefined if no board is open. */
  evidence(): EvidenceKeeper | undefined;
}

type BoardChange<Answer> = (
  bridge: TavrinBridge,
  folderPath: string,
  evidence: EvidenceKeeper,
) => Promise<Answer>;

const REFRESH_AFTER_CHANGE_MS = 500;
const POLL_MS = 30_000;
const CLOSE_POLL_MS = 8000;

const NO_BOARD = {
  ...INITIAL_BOARD_STATE,
  ...NO_EVIDENCE_LINKS,
  packetsById: new Map<string, PacketRecord>(),
};
const IDLE = { isLoading: false, isRefreshing: false };

interface OpenBoard {
  folderPath: string;
  reader: BoardReader;
  evidence: EvidenceKeeper;
  refresh(): Promise<boolean>;
  /** Stops watching the folder. */
  unfollow?: () => void;
}

export function createBoardClient(
  getBridge: () => TavrinBridge | undefined = getTavrinBridge,
): BoardClient {
  /** The board on screen. */
  let shown: OpenBoard | undefined;
  /**
   * The board that was chosen last. It differs from `shown` while it is being opened. Late answers
   * for any other board are dropped.
   */
  let chosen: OpenBoard | undefined;
  let isStarted = false;
  let closeFollowers = 0;
  let poll: ReturnType<typeof setInterval> | undefined;
  /** By folder, so that a board that is opened again keeps its links. */
  const evidenceKeepers = new Map<string, EvidenceKeeper>();

  const store: StoreApi<Board> = createStore<Board>()(() => ({
    ...NO_BOARD,
    scan,
    connectFolder,
    refresh: async () => void (await shown?.refresh()),
    readRecord: async () => {
      if (!shown) throw new Error(NO_BOARD_CONNECTED);
      return await shown.reader.readRecord();
    },
    disconnect,
    createTask: (input) =>
      write((bridge, folderPath) => bridge.createTask({ ...input, folderPath })),
    appendPacketEvent: (input) =>
      write((bridge, boardFolderPath) => bridge.appendPacketEvent({ ...input, boardFolderPath })),
    appendEvidenceRef: (input) =>
      write((bridge, boardFolderPath) => bridge.appendEvidenceRef({ ...input, boardFolderPath })),
  }));

  const isCurrent = (board: OpenBoard) => board === shown && board === chosen;

  function show(reading: BoardReading): void {
    const { packets, packetsById } = store.getState();
    store.setState({
      ...reading,
      packetsById:
        reading.packets === packets
          ? packetsById
          : new Map(reading.packets.map((packet) => [packet.id, packet])),
    });
    shown?.evidence.bindReturns(reading.packets);
  }

  async function scan(folderPath: string, { connect = false } = {}): Promise<boolean> {
    const bridge = getBridge();
    if (!bridge) return scanWithoutBridge(folderPath);
    if (shown?.folderPath === folderPath && !connect) {
      chosen = shown;
      return await shown.refresh();
    }
    return await open(bridge, folderPath, { connect });
  }

  async function open(
    bridge: TavrinBridge,
    folderPath: string,
    { connect, isRetry = false }: { connect: boolean; isRetry?: boolean },
  ): Promise<boolean> {
    const board = openBoard(bridge, folderPath);
    chosen = board;
    const isLoading = folderPath !== store.getState().folderPath;
    if (!isRetry) store.setState({ isLoading, isRefreshing: !isLoading, error: null });
    const error = await board.reader.read({ connect }).then(() => null, errorMessageOf);
    if (chosen !== board) return false;
    if (error !== null) {
      chosen = shown;
      // The board on screen may have been read again while the other one was opening.
      if (shown) show(shown.reader.newest());
      if (!isRetry) store.setState({ ...IDLE, error });
      return false;
    }
    shown?.unfollow?.();
    shown = board;
    store.setState({ ...INITIAL_BOARD_STATE, ...board.evidence.links(), folderPath });
    show(board.reader.newest());
    board.evidence.load();
    writeStored(BOARD_FOLDER_STORAGE_KEY, folderPath);
    follow(bridge, board);
    return true;
  }

  /** The board may lie on a disk that is connected later. */
  async function lookAgain(): Promise<void> {
    const bridge = getBridge();
    const folderPath = savedBoardFolderPath();
    if (!bridge || shown || folderPath === null) return;
    await new Promise((resolve) => setTimeout(resolve, CLOSE_POLL_MS));
    // The operator may be opening another board.
    const isFree = !chosen && savedBoardFolderPath() === folderPath;
    if (isFree) await open(bridge, folderPath, { connect: false, isRetry: true });
    await lookAgain();
  }

  function openBoard(bridge: TavrinBridge, folderPath: string): OpenBoard {
    const reader = createBoardReader(bridge, folderPath, (reading) => {
      if (isCurrent(board)) show(reading);
    });
    const board: OpenBoard = {
      folderPath,
      reader,
      evidence: evidenceOf(bridge, folderPath),
      refresh: oneAtATime(() => refreshBoard(bridge, board)),
    };
    return board;
  }

  function evidenceOf(bridge: TavrinBridge, folderPath: string): EvidenceKeeper {
    const held = evidenceKeepers.get(folderPath);
    if (held) return held;
    const keeper = createEvidenceKeeper(bridge, folderPath, (links) => {
      if (shown?.folderPath !== folderPath) return;
      store.setState(links);
      keeper.bindReturns(store.getState().packets);
    });
    evidenceKeepers.set(folderPath, keeper);
    return keeper;
  }

  async function refreshBoard(bridge: TavrinBridge, board: OpenBoard): Promise<boolean> {
    if (!isCurrent(board)) return false;
    const hadFailed = store.getState().error !== null;
    store.setState({ isRefreshing: true });
    const error = await board.reader.read().then(() => null, errorMessageOf);
    if (!isCurrent(board)) return false;
    store.setState({ ...IDLE, error });
    // If the folder was gone for a while, its watcher no longer reports anything.
    if (hadFailed && error === null) follow(bridge, board);
    if (error !== null) pollAgain();
    return error === null;
  }

  /**
   * Reads the board again shortly after another program changed it, and also at regular intervals.
   */
  function follow(bridge: TavrinBridge, board: OpenBoard): void {
    board.unfollow?.();
    const refresh = () => void board.refresh();
    let timer: ReturnType<typeof setTimeout> | undefined;
    const unwatch = bridge.watchBoardFolder(board.folderPath, ({ folderPath, at }) => {
      // This listener receives the changes of every watched folder.
      if (folderPath !== board.folderPath) return;
      const { externalChangeCount } = store.getState();
      store.setState({ lastChangedAt: at, externalChangeCount: externalChangeCount + 1 });
      clearTimeout(timer);
      timer = setTimeout(refresh, REFRESH_AFTER_CHANGE_MS);
    });
    board.unfollow = () => {
      unwatch();
      clearTimeout(timer);
    };
    pollAgain();
  }

  function pollAgain(): void {
    clearInterval(poll);
    // A board that can't be read may be back any moment.
    const isUrgent = closeFollowers > 0 || store.getState().error !== null;
    poll = setInterval(() => void shown?.refresh(), isUrgent ? CLOSE_POLL_MS : POLL_MS);
  }

  async function connectFolder(): Promise<string | null> {
    const bridge = getBridge();
    if (!bridge && !BROWSER_PREVIEW_ENABLED) {
      const error =
        "Native bridge unavailable — the folder picker works only inside the desktop shell.";
      store.setState({ error });
      return null;
    }
    const folderPath = bridge ? await bridge.pickBoardFolder() : PREVIEW_FOLDER;
    if (folderPath === null) return null;
    return (await scan(folderPath, { connect: true })) ? folderPath : null;
  }

  function disconnect(): void {
    shown?.unfollow?.();
    clearInterval(poll);
    shown = undefined;
    chosen = undefined;
    writeStored(BOARD_FOLDER_STORAGE_KEY, null);
    store.setState(NO_BOARD);
  }

  async function write<Answer>(send: BoardChange<Answer>): Promise<Answer> {
    const board = shown;
    if (!board) throw new Error(NO_BOARD_CONNECTED);
    const bridge = getBridge();
    if (!bridge) throw new Error("Native bridge unavailable");
    const answer = await send(bridge, board.folderPath, board.evidence);
    await board.refresh();
    return answer;
  }

  function scanWithoutBridge(folderPath: string): boolean {
    if (BROWSER_PREVIEW_ENABLED) {
      store.setState({ ...NO_BOARD, folderPath, lastScannedAt: new Date() });
      writeStored(BOARD_FOLDER_STORAGE_KEY, folderPath);
      return true;
    }
    store.setState({
      ...IDLE,
      error:
        "Native bridge unavailable — the bridge object is missing, which usually means that this page runs outside the desktop shell.",
    });
    return false;
  }

  return {
    ...store,
    start() {
      if (isStarted) return;
      isStarted = true;
      const folderPath = savedBoardFolderPath();
      if (folderPath !== null) void scan(folderPath).then(lookAgain);
    },
    followClosely() {
      closeFollowers += 1;
      if (shown) pollAgain();
      return () => {
        closeFollowers -= 1;
        if (shown) pollAgain();
      };
    },
    write,
    evidence: () => shown?.evidence,
  };
}

const NO_BOARD_CONNECTED = "No board folder connected";

const PREVIEW_FOLDER = "Browser preview project";
