import type { OpsSnapshot } from "../../common/board/opsSnapshot.js";
import type { DoubledTask } from "./doubledTasks.js";
import type { PacketRecord, UnparseablePacket } from "./packetRecord.js";

/** What the page knows about the open board. */
export interface BoardState {
  /** The path that the last successful scan returned. */
  folderPath: string | null;
  /** Sorted by id. */
  packets: readonly PacketRecord[];
  unparseable: readonly UnparseablePacket[];
  doubled: readonly DoubledTask[];
  /** Files that the scan couldn't read. */
  scanErrors: readonly ScanError[];
  /** True while another folder is being read. */
  isLoading: boolean;
  isRefreshing: boolean;
  /** Why the last scan failed. The previous results stay on screen. */
  error: string | null;
  /** Why the record's snapshot is missing or outdated. */
  opsError: string | null;
  lastScannedAt: Date | null;
  /** When the main process last reported a change. */
  lastChangedAt: string | null;
  externalChangeCount: number;
  opsSnapshot: OpsSnapshot | null;
}

export interface ScanError {
  filename: string;
  message: string;
}

/** The snapshot, if an action may rely on it. Null while the board can't be read. */
export function presentRecord({ error, opsSnapshot }: BoardState): OpsSnapshot | null {
  return error === null ? opsSnapshot : null;
}

/** Whether the tasks and the record were both read at the last attempt. */
export function isBoardRead({ error, opsError }: Pick<BoardState, "error" | "opsError">): boolean {
  return error === null && opsError === null;
}

/** Whether the page knows enough of the board to offer the start of an agent. */
export function offersStarts(board: BoardState): boolean {
  const { folderPath, opsSnapshot } = board;
  const isVerified = opsSnapshot?.laneControlIntegrity === "verified";
  return folderPath !== null && isBoardRead(board) && isVerified;
}

export const INITIAL_BOARD_STATE: BoardState = {
  folderPath: null,
  packets: [],
  unparseable: [],
  doubled: [],
  scanErrors: [],
  isLoading: false,
  isRefreshing: false,
  error: null,
  opsError: null,
  lastScannedAt: null,
  lastChangedAt: null,
  externalChangeCount: 0,
  opsSnapshot: null,
};
