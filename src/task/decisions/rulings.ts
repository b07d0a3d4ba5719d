import { createStore, useStore } from "zustand";

/** By chosen artifact: whether its ruling stands on the board. A restart forgets it. */
const rulings = createStore<Readonly<Record<string, boolean | undefined>>>()(() => ({}));

/** Undefined while the board is being asked. */
export function noteRuling(artifactId: string, isRecorded: boolean | undefined): void {
  rulings.setState({ [artifactId]: isRecorded });
}

/** Undefined: nobody knows. */
export function useRuling(artifactId: string | undefined): boolean | undefined {
  return useStore(rulings, (all) => (artifactId === undefined ? undefined : all[artifactId]));
}
