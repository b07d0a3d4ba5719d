import { useEffect } from "react";
import { useStore } from "zustand";
import type { RunRecord } from "../../common/runs/runs.js";
import { boardClient } from "../board/useBoard.js";
import { createRunStore, type Runs } from "./runStore.js";

/** All views show these runs. */
export const runStore = createRunStore(boardClient);

/** The open board's runs, newest first. Null until the list was read: nobody can say yet what runs. */
export function useBoardRuns(): readonly RunRecord[] | null {
  return useRuns(({ observed, boardRuns }) => (observed ? boardRuns : null));
}

/** The page's runs. Choose what you need of them: some change with each line that an agent prints. */
export function useRuns<T>(choose: (runs: Runs) => T): T {
  useEffect(() => runStore.start(), []);
  return useStore(runStore, choose);
}
