import type { LiveRuns } from "./quitSequence.js";

/** Until there is a run supervisor no run can be live. */
export const liveRuns: LiveRuns = {
  listLiveRuns: () => [],
  stopLiveRuns: async () => ({ stopped: [], unconfirmed: [], failed: [] }),
  recordLiveRunsAtQuit: async () => ({
    exitObserved: [],
    cancelledQueued: [],
    unknownAfterQuit: [],
  }),
  flushRunHistory: async () => {},
};
