import { useEffect, useRef } from "react";
import { useBoard } from "../board/useBoard.js";
import { savedBoardFolderPath } from "../lib/bridge.js";
import { useGoTo } from "../lib/goTo.js";

/**
 * Leads on to the tasks once the last board, which couldn't be reached, is back. Not while the
 * operator is busy on this screen.
 */
export function useLostBoard(isBusy: boolean): void {
  const goTo = useGoTo();
  const folderPath = useBoard((board) => board.folderPath);
  const error = useBoard((board) => board.error);
  const wasLost = useRef(false);
  // biome-ignore lint/correctness/useExhaustiveDependencies: runs only when the board changes
  useEffect(() => {
    if (folderPath === null) {
      wasLost.current ||= error !== null && savedBoardFolderPath() !== null;
    } else if (wasLost.current) {
      wasLost.current = false;
      if (!isBusy) goTo("/ledger", { replace: true });
    }
  }, [folderPath, error]);
}
