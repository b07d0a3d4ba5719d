import { vi } from "vitest";
import type { RunRecord } from "../../../common/runs/runs.js";
import type { Runs } from "../runStore.js";
import { runStore } from "../useRuns.js";

/** A bridge that pushes runs as the main process does, with whatever else a test needs of it. */
export function stubRuns(more: object = {}): (run: RunRecord) => void {
  let push: (run: RunRecord) => void = () => {};
  vi.stubGlobal("tavrin", {
    onRunEvent(callback: typeof push) {
      push = callback;
    },
    // Never answers: what the test shows stays.
    listAgentRuns: () => new Promise(() => {}),
    ...more,
  });
  runStore.start();
  return (run) => push(run);
}

export function showRuns(records: readonly RunRecord[], more: Partial<Runs> = {}): void {
  runStore.setState({ records, boardRuns: records, observed: true, error: null, ...more });
}
