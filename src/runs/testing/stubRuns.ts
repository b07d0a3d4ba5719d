import { vi } from "vitest";
import type { RunRecord } from "../../../common/runs/runs.js";
import type { Runs } from "../runStore.js";
import { runStore } from "../useRuns.js";

/**
 * Installs a bridge that sends runs like the main process. `more` adds other operations that a test
 * needs.
 */
export function stubRuns(more: object = {}): (run: RunRecord) => void {
  let push: (run: RunRecord) => void = () => {};
  vi.stubGlobal("tavrin", {
    onRunEvent(callback: typeof push) {
      push = callback;
    },
    // Never answers, so that the runs sent by the test stay.
    listAgentRuns: () => new Promise(() => {}),
    ...more,
  });
  runStore.start();
  return (run) => push(run);
}

export function showRuns(records: readonly RunRecord[], more: Partial<Runs> = {}): void {
  runStore.setState({ records, boardRuns: records, observed: true, error: null, ...more });
}
