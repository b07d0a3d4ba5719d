import { useEffect, useState } from "react";
import { useBoard } from "../board/useBoard.js";
import { eventChainProblem } from "../lanes/eventChainProblem.js";
import { getTavrinBridge } from "../lib/bridge.js";
import { useKeyedBridgeRead } from "../lib/useKeyedBridgeRead.js";
import {
  type ChainCheckVerdict,
  chainCheckFailed,
  chainCheckNeedsBoard,
} from "./chainCheckTexts.js";
import { checkRecord } from "./checkRecord.js";

/** Checks the record of the board at once, and again when asked to. */
export function useChainCheck(boardFolderPath: string | null): {
  verdict: ChainCheckVerdict;
  check: () => void;
} {
  const bridge = getTavrinBridge();
  const [wasAsked, setWasAsked] = useState(false);
  const { value, reading, error, refresh } = useKeyedBridgeRead(
    bridge ? boardFolderPath : null,
    async (folderPath) => (bridge ? await checkRecord(bridge, folderPath) : null),
  );
  // Every look at the board reads its record too. "All is well" must not outlive what was checked.
  const hasProblem = useBoard(({ opsSnapshot }) => eventChainProblem(opsSnapshot) !== null);
  const saysAllIsWell = value?.outcome.kind === "valid" || value?.outcome.kind === "nothing";
  // biome-ignore lint/correctness/useExhaustiveDependencies: only these two are a reason.
  useEffect(() => {
    if (hasProblem && saysAllIsWell) refresh();
  }, [hasProblem, saysAllIsWell]);

  function verdict(): ChainCheckVerdict {
    if (!bridge || (boardFolderPath === null && wasAsked)) {
      return { state: "unavailable", sentence: chainCheckNeedsBoard };
    }
    if (reading) return { state: "checking" };
    if (error !== null) return { state: "unavailable", sentence: chainCheckFailed };
    return value ? { state: "checked", ...value } : { state: "not-run" };
  }
  return {
    verdict: verdict(),
    check() {
      setWasAsked(true);
      refresh();
    },
  };
}
