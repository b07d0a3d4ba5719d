import { createStore, useStore } from "zustand";

/**
 * Whether the ruling for a chosen artifact is recorded on the board. Lost when the app restarts.
 */
const rulings = createStore<Readonly<Record<string, boolean | undefined>>>()(() => ({}));

/** Undefined while the ruling is being recorded. */
export function noteRuling(artifactId: string, isRecorded: boolean | undefined): void {
  rulings.setState({ [artifactId]: isRecorded });
}

/** Undefined if it isn't known. */
export function useRuling(artifactId: string | undefined): boolean | undefined {
  return useStore(rulings, (all) => (artifactId === undefined ? undefined : all[artifactId]));
}
