import { useEffect, useRef } from "react";
import { useBoard } from "../board/useBoard.js";
import { savedBoardFolderPath } from "../lib/bridge.js";
import { useGoTo } from "../lib/goTo.js";

export const LOST_BOARD_TEXT = "Your board opens by itself as soon as its folder can be reached.";

/**
 * Leads on to the tasks once the last board, which couldn't be reached, is back. Not while the
 * operator is busy on this screen. Returns whether it is still missing.
 */
export function useLostBoard(isBusy: boolean): boolean {
  const goTo = useGoTo();
  const folderPath = useBoard((board) => board.folderPath);
  const error = useBoard((board) => board.error);
  const isLost = folderPath === null && error !== null && savedBoardFolderPath() !== null;
  const wasLost = useRef(false);
  // biome-ignore lint/correctness/useExhaustiveDependencies: runs only when the board changes
  useEffect(() => {
    wasLost.current ||= isLost;
    if (folderPath === null || !wasLost.current) return;
    wasLost.current = false;
    if (!isBusy) goTo("/ledger", { replace: true });
  }, [folderPath, error]);
  return isLost;
}
