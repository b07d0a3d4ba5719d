import { reportNamedBy } from "../../../common/verify/returnReport.js";
import { returnIdOf } from "../../lanes/laneRecords.js";
import type { ReturnedLane } from "../../lanes/useLaneDiff.js";
import { getTavrinBridge } from "../../lib/bridge.js";
import { useKeyedBridgeRead } from "../../lib/useKeyedBridgeRead.js";

interface ReturnReport {
  status: "read" | "unreadable" | "none";
  /** The text for comparing the return with recorded decisions. */
  body: string | null;
  path?: string;
}

interface Question {
  lane: ReturnedLane;
  /** The path that the return names. */
  reportPath: string | null;
  /** The folder where the agent worked. Its report is usually there rather than on the board. */
  sourceRoot: string | null;
}

/**
 * Reads the report file that a return names. An agent wrote that path, so the main process only
 * reads files that it may name.
 */
export function useReturnReport({ lane, reportPath, sourceRoot }: Question): ReturnReport {
  const { ops, boardFolderPath, taskId, agentId } = lane;
  const path = reportNamedBy({ report: reportPath }) ?? null;
  const bridge = getTavrinBridge();
  const key =
    path && boardFolderPath && bridge
      ? JSON.stringify([
          boardFolderPath,
          taskId,
          path,
          sourceRoot,
          returnIdOf(ops, taskId, agentId),
        ])
      : null;
  const { value, error } = useKeyedBridgeRead(key, async () => {
    if (!path || !boardFolderPath || !bridge) throw new Error("There is no report to read.");
    return await bridge.readReturnReport({
      boardFolderPath,
      reportPath: path,
      ...(sourceRoot && { missionSourceRoot: sourceRoot }),
    });
  });
  if (value?.ok) return { status: "read", body: value.body, path: value.path };
  return { status: value || error !== null ? "unreadable" : "none", body: null };
}
