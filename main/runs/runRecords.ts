import type { RunEventPayload } from "../../common/runs.js";

export type RunEventSink = (event: RunEventPayload) => void;

/** The one receiver of every change of every run. A later call replaces it. */
export function setRunEventSink(_sink: RunEventSink): void {
  throw new Error("Not built yet.");
}

/** Settles when every save to run history that has begun is done. Never rejects. */
export async function flushRunHistory(): Promise<void> {
  throw new Error("Not built yet.");
}
