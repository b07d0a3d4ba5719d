import { useEffect, useRef, useState } from "react";
import { recordVerdictOf } from "../../common/board/recordVerdict.js";
import { boardClient, useBoard } from "../board/useBoard.js";
import { getTavrinBridge } from "../lib/bridge.js";
import { useKeyedBridgeRead } from "../lib/useKeyedBridgeRead.js";
import {
  type ChainCheckVerdict,
  chainCheckFailed,
  chainCheckNeedsBoard,
} from "./chainCheckTexts.js";
import { checkRecord, type RecordCheck } from "./checkRecord.js";

/**
 * Checks the board's record at once, on request, and when the board's data contradicts the last
 * result, so that "all is well" isn't shown for a record that has changed, nor an alarm for one that
 * was restored. Only for components that
 * are created again for each board.
 */
export function useChainCheck(boardFolderPath: string | null): {
  verdict: ChainCheckVerdict;
  check: () => void;
} {
  const bridge = getTavrinBridge();
  const ops = useBoard((board) => board.opsSnapshot);
  const opsError = useBoard((board) => board.opsError);
  const boardError = useBoard((board) => board.error);
  const [wasAsked, setWasAsked] = useState(false);
  const mostEntries = useRef(0);
  const { value, reading, error, refresh } = useKeyedBridgeRead(
    bridge ? boardFolderPath : null,
    async (folderPath): Promise<RecordCheck | null> => {
      if (!bridge) return null;
      const known = Math.max(mostEntries.current, ops?.chainHeadPosition ?? 0);
      const found = await checkRecord(bridge, folderPath);
      const { checked, recordsValid } = found.check;
      mostEntries.current = Math.max(mostEntries.current, known, checked);
      return recordsValid && checked < known ? { ...found, outcome: { kind: "missing" } } : found;
    },
  );
  // The folder's watcher doesn't report changes to the log alone, so the board is read more often.
  useEffect(() => boardClient.followClosely(), []);

  const saysAllIsWell =
    error === null && (value?.outcome.kind === "valid" || value?.outcome.kind === "nothing");
  // biome-ignore lint/correctness/useExhaustiveDependencies: runs for each new state of the board, but not after a check
  useEffect(() => {
    if (!value && error === null) return;
    const hasFailed = boardError !== null || opsError !== null;
    const shown = ops && recordVerdictOf(ops).kind;
    const isWhole =
      (shown === "valid" || shown === "nothing") &&
      (ops?.chainHeadPosition ?? 0) >= mostEntries.current;
    const hasBegun = value?.outcome.kind === "nothing" && shown === "valid";
    // While others write, the last snapshot stays in place and says nothing about a new problem.
    const isInDoubt = boardError !== null || hasBegun || (ops ? !isWhole : hasFailed);
    if (saysAllIsWell ? isInDoubt : isWhole && !hasFailed) refresh();
  }, [ops, opsError, boardError, saysAllIsWell]);

  function verdict(): ChainCheckVerdict {
    if (!bridge || (boardFolderPath === null && wasAsked)) {
      return { state: "unavailable", sentence: chainCheckNeedsBoard };
    }
    if (reading) return { state: "checking" };
    if (error !== null) return { state: "unavailable", sentence: chainCheckFailed };
    if (!value) return { state: "not-run" };
    return { state: "checked", ...value };
  }
  return {
    verdict: verdict(),
    check() {
      setWasAsked(true);
      refresh();
    },
  };
}
