import { getTavrinBridge } from "../../lib/bridge.js";
import { useKeyedBridgeRead } from "../../lib/useKeyedBridgeRead.js";
import { type ReturnedLane, returnIdOf } from "./useLaneDiff.js";

interface ReturnReport {
  status: "read" | "unreadable" | "none";
  /** For the checks that hold a return against decisions. */
  body: string | null;
}

interface Question {
  lane: ReturnedLane;
  /** As the return names it. */
  reportPath: string | null | undefined;
  /** Where the agent worked; its report lies there more often than on the board. */
  sourceRoot: string | null;
}

/** The report file that a return names. It is an agent's text, and only files it may name are read. */
export function useReturnReport({ lane, reportPath, sourceRoot }: Question): ReturnReport {
  const { boardFolderPath, taskId } = lane;
  const path = reportPath?.trim() || null;
  const bridge = getTavrinBridge();
  const key =
    path && boardFolderPath && bridge
      ? JSON.stringify([boardFolderPath, taskId, path, sourceRoot, returnIdOf(lane)])
      : null;
  const { value, error } = useKeyedBridgeRead(key, async () => {
    if (!path || !boardFolderPath || !bridge) throw new Error("There is no report to read.");
    return await bridge.readReturnReport({
      boardFolderPath,
      reportPath: path,
      ...(sourceRoot && { missionSourceRoot: sourceRoot }),
    });
  });
  if (value?.ok) return { status: "read", body: value.body };
  return { status: value || error !== null ? "unreadable" : "none", body: null };
}
