import { useCallback, useEffect, useState } from "react";
import type { TavrinBridge } from "../../common/bridge.js";
import { type OrphanRun, parseOrphanRuns, stopOutcomeText } from "./leftoverRuns.js";
import { useRuns } from "./useRuns.js";

export interface Leftovers {
  processes: readonly OrphanRun[];
  /** Stops them all and answers what became of it. Absent without a board to record it on. */
  reclaim?: (() => Promise<string>) | undefined;
}

/** The agents of an earlier start that may still be running, as the start of this one found them. */
export function useLeftovers(
  bridge: TavrinBridge | undefined,
  boardFolderPath: string | null,
): Leftovers {
  const [processes, setProcesses] = useState<readonly OrphanRun[]>([]);
  // Their own panels can stop them too.
  const keptRuns = useRuns(
    ({ records }) => records.filter(({ status }) => status === "running-from-before").length,
  );

  // biome-ignore lint/correctness/useExhaustiveDependencies: with each of them something has ended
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
