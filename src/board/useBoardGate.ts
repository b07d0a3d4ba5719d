import { useShallow } from "zustand/shallow";
import { savedBoardFolderPath } from "../lib/bridge.js";
import type { BoardGate } from "./boardGate.js";
import { useBoard } from "./useBoard.js";

/** The gate as it is now; whether a folder is remembered is looked up each time. */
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
