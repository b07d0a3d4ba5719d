import type { CaptureRuns } from "./capture.js";
import type { LiveRuns } from "./quitSequence.js";

/** What the shell itself needs of the agent runs. */
export interface RunSupervisor extends LiveRuns, CaptureRuns {}

/** Until there is a run supervisor no run can be live. */
export const runSupervisor: RunSupervisor = {
  listRuns: () => [],
  stopRun: async () => false,
  listLiveRuns: () => [],
  stopLiveRuns: async () => ({ stopped: [], unconfirmed: [], failed: [] }),
  recordLiveRunsAtQuit: async () => ({
    exitObserved: [],
    cancelledQueued: [],
    unknownAfterQuit: [],
  }),
  flushRunHistory: async () => {},
};
