/*
 * Uses the state of the board gate to choose between the page, a redirect to the start and a
 * splash for the time of restoring. Changes of the gate's values and of the folder are also
 * written to the diagnostics.
 */
import { type ReactNode, useEffect } from "react";
import { Navigate } from "react-router";
import { boardGateState, useBoardGate } from "../../board/firstScreen.js";
import { useBoard } from "../../board/useBoard.js";
import { RestoringRecordSplash } from "../../firstRun/RestoringRecordSplash.js";
import { savedBoardFolderPath } from "../../lib/bridge.js";
import { appendDiagnosticEvent } from "../../lib/diagnostics.js";
import { useFirstRead } from "../../lib/pageSurface.js";

/** Shows a page only while a board is open. Waits for a board that is being restored. */
export function RouteGuard({ children }: { children: ReactNode }) {
  const gate = useBoardGate();
  const { hasFolder, isLoading, boardError: error } = gate;
  const folderPath = useBoard((board) => board.folderPath);
  const state = boardGateState(gate);

  useEffect(() => {
    // Read when the effect runs. It isn't a dependency, so a new hash alone writes no entry.
    const pathname = location.hash;
    appendDiagnosticEvent("route.guard", { pathname, isLoading, hasFolder, folderPath, error });
  }, [isLoading, hasFolder, folderPath, error]);
  useFirstRead(state === "restoring");

  if (state === "ready") return children;
  // `replace` keeps the guarded address out of the history, where going back would only redirect
  // again.
  if (state === "no-folder") return <Navigate to="/" replace />;
  return <RestoringRecordSplash folderPath={savedBoardFolderPath()} />;
}
