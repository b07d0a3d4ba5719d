/*
 * Stops one agent run through the given function and turns each outcome into a notice: stopped,
 * already ended, not available here, or failed.
 */
import type { RunRecord } from "../../common/runs.js";
import { errorDetailText } from "../lib/messageTexts.js";
import type { Notifier } from "../lib/notify.js";

export async function stopRunAction(
  run: Pick<RunRecord, "runId" | "taskId">,
  stop: ((runId: string) => Promise<boolean>) | undefined,
  notify: Notifier,
): Promise<void> {
  if (!stop) {
    notify.error(`Stop isn't available here — open Agent runs to stop ${run.taskId}.`);
    return;
  }
  // The await sits inside the try, so a rejected stop ends as an error notice and callers needn't
  // catch it.
  try {
    notify.info(
      (await stop(run.runId))
        ? `${run.taskId} run stopped`
        : `${run.taskId}: nothing to stop — the run had already ended.`,
    );
  } catch (error) {
    notify.error(`${run.taskId}: Stop did not complete — ${errorDetailText(error)}`);
  }
}
