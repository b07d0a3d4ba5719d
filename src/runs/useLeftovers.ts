import { useCallback, useEffect, useState } from "react";
import type { TavrinBridge } from "../../common/bridge.js";
import { type OrphanRun, parseOrphanRuns, stopOutcomeText } from "./leftoverRuns.js";
import { useRuns } from "./useRuns.js";

export interface Leftovers {
  processes: readonly OrphanRun[];
  /**
   * Stops all of them and returns the result as text. Absent without a board, because the result
   * must be recorded.
   */
  reclaim?: (() => Promise<string>) | undefined;
}

/** Agents that may still be running from an earlier start of the app, found when it started. */
export function useLeftovers(
  bridge: TavrinBridge | undefined,
  boardFolderPath: string | null,
): Leftovers {
  const [processes, setProcesses] = useState<readonly OrphanRun[]>([]);
  // Some of them are also shown as runs, where the operator can stop them too. The list is read
  // again when their number changes. A run that is being stopped still has its processes.
  const keptRuns = useRuns(
    ({ records }) =>
      records.filter(({ status }) => status === "running-from-before" || status === "stopping")
        .length,
  );

  // biome-ignore lint/correctness/useExhaustiveDependencies: reads the list again when a run from before has ended
  useEffect(() => {
    let isOver = false;
    bridge?.startupResourceSurvey().then(
      (survey) => isOver || setProcesses(parseOrphanRuns(survey)),
      () => undefined,
    );
    return () => {
      isOver = true;
    };
  }, [bridge, keptRuns]);

  const reclaim = useCallback(async () => {
    if (!bridge || !boardFolderPath) return "";
    const approvedForeignKills = processes.map(({ pid, startedAt }) => ({ pid, startedAt }));
    const answer = await bridge.reclaimResources({ boardFolderPath, approvedForeignKills });
    const { text, stoppedPids } = stopOutcomeText(answer, processes);
    setProcesses((held) => held.filter(({ pid }) => !stoppedPids.includes(pid)));
    return text;
  }, [bridge, boardFolderPath, processes]);

  return { processes, reclaim: bridge && boardFolderPath ? reclaim : undefined };
}
