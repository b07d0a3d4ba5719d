import { useShallow } from "zustand/shallow";
import { savedBoardFolderPath } from "../lib/bridge.js";
import type { BoardGate } from "./boardGate.js";
import { useBoard } from "./useBoard.js";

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
