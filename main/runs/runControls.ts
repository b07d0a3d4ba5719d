import type { RunEventPayload, RunStartInput } from "../../common/runs.js";

/** True when a stop was requested or is under way; false when there is nothing to stop. */
export async function stopRun(_runId: string): Promise<boolean> {
  throw new Error("Not built yet.");
}

/** Starts a finished run again, through every gate of a first start. */
export async function retryRun(_runId: string): Promise<RunEventPayload> {
  throw new Error("Not built yet.");
}

export function retainedStartInput(_runId: string): RunStartInput | undefined {
  throw new Error("Not built yet.");
}

/** Every run of this process, of whatever board. */
export function listRuns(): RunEventPayload[] {
  throw new Error("Not built yet.");
}

/** With a board: followed by the runs that its history remembers. */
export async function listRunsForBoard(_boardFolderPath?: string): Promise<RunEventPayload[]> {
  throw new Error("Not built yet.");
}
