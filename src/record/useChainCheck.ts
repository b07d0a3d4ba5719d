import { useEffect, useRef, useState } from "react";
import { boardClient, useBoard } from "../board/useBoard.js";
import { eventChainProblem } from "../lanes/eventChainProblem.js";
import { getTavrinBridge } from "../lib/bridge.js";
import { useKeyedBridgeRead } from "../lib/useKeyedBridgeRead.js";
import { lacksStartedTasks } from "./chainCheck.js";
import {
  type ChainCheckVerdict,
  chainCheckFailed,
  chainCheckNeedsBoard,
} from "./chainCheckTexts.js";
import { checkRecord, type RecordCheck } from "./checkRecord.js";

/**
 * Checks the board's record at once, on request, and when the board's data contradicts the last
 * result, so that "all is well" isn't shown for a record that has changed. Only for components that
 * are created again for each board.
 */
export function useChainCheck(boardFolderPath: string | null): {
  verdict: ChainCheckVerdict;
  check: () => void;
} {
  const bridge = getTavrinBridge();
  const ops = useBoard((board) => board.opsSnapshot);
  const opsError = useBoard((board) => board.opsError);
  const packets = useBoard((board) => board.packets);
  const [wasAsked, setWasAsked] = useState(false);
  const mostEntries = useRef(0);
  const { value, reading, error, refresh } = useKeyedBridgeRead(
    bridge ? boardFolderPath : null,
    async (folderPath) => {
      if (!bridge) return null;
      const known = Math.max(mostEntries.current, ops?.chainHeadPosition ?? 0);
      const found = await checkRecord(bridge, folderPath);
      const { checked, recordsValid } = found.check;
      mostEntries.current = Math.max(mostEntries.current, known, checked);
      return recordsValid && checked < known ? withMissingEntries(found) : found;
    },
  );
  // The folder's watcher doesn't report changes to the log alone, so the board is read more often.
  useEffect(() => boardClient.followClosely(), []);

  const checked = value?.check.checked ?? 0;
  const saysAllIsWell = value?.outcome.kind === "valid" || value?.outcome.kind === "nothing";
  const isInDoubt = ops
    ? eventChainProblem(ops) !== null || (ops.chainHeadPosition ?? 0) < checked
    : opsError !== null;
  // biome-ignore lint/correctness/useExhaustiveDependencies: runs for each new snapshot of the board, but not after a check
  useEffect(() => {
    if (isInDoubt && saysAllIsWell) refresh();
  }, [ops, opsError, saysAllIsWell, checked]);

  function verdict(): ChainCheckVerdict {
    if (!bridge || (boardFolderPath === null && wasAsked)) {
      return { state: "unavailable", sentence: chainCheckNeedsBoard };
    }
    if (reading) return { state: "checking" };
    if (error !== null) return { state: "unavailable", sentence: chainCheckFailed };
    if (!value) return { state: "not-run" };
    // Older entries that aren't part of the chain could also be about these tasks.
    const isAllChained = value.check.length === checked;
    const isMissing = saysAllIsWell && isAllChained && ops && lacksStartedTasks(packets, ops);
    return { state: "checked", ...(isMissing ? withMissingEntries(value) : value) };
  }
  return {
    verdict: verdict(),
    check() {
      setWasAsked(true);
      refresh();
    },
  };
}

function withMissingEntries({ check }: RecordCheck): RecordCheck {
  return { check, outcome: { kind: "missing" } };
}
