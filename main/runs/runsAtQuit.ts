import type { RunEventPayload } from "../../common/runs.js";

export const QUIT_EXIT_WAIT_MS = 5000;

export interface StopOutcome {
  stopped: string[];
  /** Asked to stop and still there at the deadline. */
  unconfirmed: string[];
  failed: { runId: string; error: string }[];
}

export interface QuitAccounting {
  unknownAfterQuit: string[];
  cancelledQueued: string[];
  exitObserved: string[];
}

/** The runs that a quit would abandon: also what the last window's close and the taskbar go by. */
export function listLiveRuns(): RunEventPayload[] {
  throw new Error("Not built yet.");
}

/** Asks every live run to stop and waits for their ends. Never rejects. */
export async function stopLiveRuns(_timeoutMs = 5000): Promise<StopOutcome> {
  throw new Error("Not built yet.");
}

/** The accounting of every quit. From its first step on no run starts. Never rejects. */
export async function recordLiveRunsAtQuit(
  _options: { waitMs?: number } = {},
): Promise<QuitAccounting> {
  throw new Error("Not built yet.");
}
