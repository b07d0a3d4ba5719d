import { useShallow } from "zustand/shallow";
import { savedBoardFolderPath } from "../lib/bridge.js";
import { useBoard } from "./useBoard.js";

/** What the page needs to know about its board to choose the first screen. */
export interface BoardGate {
  hasFolder: boolean;
  isLoading: boolean;
  /** A folder was open when the app was last used. */
  hasPersistedFolder: boolean;
  boardError: string | null;
}

export function boardGateState(gate: BoardGate): "ready" | "restoring" | "no-folder" {
  if (gate.hasFolder) return "ready";
  if (gate.isLoading || (gate.hasPersistedFolder && !gate.boardError)) return "restoring";
  return "no-folder";
}

/** The page that "/" leads to. */
export function homeRoute(gate: BoardGate): "/ledger" | "/welcome" {
  const isRemembered = gate.hasPersistedFolder && !gate.boardError;
  return gate.hasFolder || isRemembered ? "/ledger" : "/welcome";
}

/**
 * The current state for choosing the first screen. The remembered folder is read each time, because
 * it isn't part of the board's state.
 */
export function useBoardGate(): BoardGate {
  const board = useBoard(
    useShallow(({ folderPath, isLoading, error }) => ({
      hasFolder: folderPath !== null,
      isLoading,
      boardError: error,
    })),
  );
  return { ...board, hasPersistedFolder: savedBoardFolderPath() !== null };
}
