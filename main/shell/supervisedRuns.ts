import type { RunEventSink } from "../runs/runRecords.js";
import type { CaptureRuns } from "./capture.js";
import type { LiveRuns } from "./quitSequence.js";

/** What the shell itself needs of the agent runs. */
export interface RunSupervisor extends LiveRuns, CaptureRuns {
  /** Before the first request: whatever starts a process relies on it. Holds nothing up. */
  begin(dataFolder: string, onRunEvent: RunEventSink): void;
}
