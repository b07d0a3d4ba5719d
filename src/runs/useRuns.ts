import { useEffect } from "react";
import { useStore } from "zustand";
import type { RunRecord } from "../../common/runs/runs.js";
import { boardClient } from "../board/useBoard.js";
import { createRunStore, type Runs } from "./runStore.js";

/** The one store that all components use. */
export const runStore = createRunStore(boardClient);

/**
 * The open board's runs, newest first. Null until the list was read, because before that nobody
 * knows what is running.
 */
export function useBoardRuns(): readonly RunRecord[] | null {
  return useRuns(({ observed, boardRuns }) => (observed ? boardRuns : null));
}

/**
 * The page's runs. Select only what the component needs, because some runs change with every line
 * that an agent prints.
 */
export function useRuns<T>(choose: (runs: Runs) => T): T {
  useEffect(() => runStore.start(), []);
  return useStore(runStore, choose);
}
