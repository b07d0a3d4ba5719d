import { vi } from "vitest";
import type { RunRecord } from "../../../common/runs/runs.js";

/** A bridge that lists these runs. The answer pushes one of them as the main process does. */
export function stubRuns(runs: readonly RunRecord[], more: object = {}): (run: RunRecord) => void {
  let push: (run: RunRecord) => void = () => {};
  vi.stubGlobal("tavrin", {
    onRunEvent(callback: typeof push) {
      push = callback;
      return () => {};
    },
    listAgentRuns: async () => runs,
    ...more,
  });
  return (run) => push(run);
}
