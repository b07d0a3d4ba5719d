import type { OpsSnapshot } from "../../common/board/opsSnapshot.js";
import type { PacketRecord, UnparseablePacket } from "./packetRecord.js";

/** What the page knows about the one board that is open. */
export interface BoardState {
  /** As the last successful scan returned it. */
  folderPath: string | null;
  /** Sorted by id. */
  packets: readonly PacketRecord[];
  unparseable: readonly UnparseablePacket[];
  /** Files that the scan itself left out. */
  scanErrors: readonly ScanError[];
  /** A folder other than the connected one is being read. */
  isLoading: boolean;
  isRefreshing: boolean;
  /** Why the last scan failed. What it would have replaced stays. */
  error: string | null;
  /** Why the read model is missing or old. */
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

/** The record that an act can rely on: none while the board is out of reach. */
export function presentRecord({ error, opsSnapshot }: BoardState): OpsSnapshot | null {
  return error === null ? opsSnapshot : null;
}

export const INITIAL_BOARD_STATE: BoardState = {
  folderPath: null,
  packets: [],
  unparseable: [],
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
