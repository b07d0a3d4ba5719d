import type { RunEventPayload, RunStartInput } from "../../common/runs.js";

/**
 * Starts one agent program on its lane and supervises it to its end. Answers once the process
 * runs, or with the `killed` record of a start that was cancelled while it waited.
 */
export async function startRun(_input: RunStartInput): Promise<RunEventPayload> {
  throw new Error("Not built yet.");
}
