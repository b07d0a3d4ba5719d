import type { RunEventSink } from "../runs/runRecords.js";
import type { CaptureRuns } from "./capture.js";
import type { LiveRuns } from "./quitSequence.js";

/** What the shell needs from the run supervisor. */
export interface RunSupervisor extends LiveRuns, CaptureRuns {
  /**
   * Called before the first request, because everything that starts a process needs it. Returns
   * immediately.
   */
  begin(dataFolder: string, onRunEvent: RunEventSink): void;
}
