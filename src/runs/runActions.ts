/*
 * Stops runs and reveals their logs through the bridge, telling the operator the result by
 * notices.
 */
import type { RunRecord } from "../../common/runs/runs.js";
import { getTavrinBridge } from "../lib/bridge.js";
import { plainErrorText } from "../lib/errorTexts.js";
import { type Notifier, notify } from "../lib/notify.js";

/** For buttons. The run's new state arrives as an event. */
export function stopRun(run: Pick<RunRecord, "runId" | "taskId">): void {
  // The promise can be dropped because `stopRunAction` turns a failed stop into a notice itself.
  void stopRunAction(run, getTavrinBridge()?.stopAgentRun, notify);
}

export async function stopRunAction(
  run: Pick<RunRecord, "runId" | "taskId">,
  stop: ((runId: string) => Promise<boolean>) | undefined,
  notify: Notifier,
): Promise<void> {
  // Without a bridge `stop` is undefined, and the operator is told where to go instead.
  if (!stop) {
    notify.error(`Stop isn't available here — open Agent runs to stop ${run.taskId}.`);
    return;
  }
  try {
    notify.info(
      (await stop(run.runId))
        ? `${run.taskId} run stopped`
        : `${run.taskId}: nothing to stop — the run had already ended.`,
    );
  } catch (error) {
    notify.error(`${run.taskId}: Stop did not complete — ${plainErrorText(error)}`);
  }
}

/** Shows the log in the system's file manager. */
export function showRunLog(logPath: string, notify: Notifier): void {
  const bridge = getTavrinBridge();
  // A failure to show the folder is swallowed; the path is given as a notice only when there is no
  // bridge.
  if (bridge) bridge.showItemInFolder(logPath).catch(() => {});
  else notify.info(`The log is at ${logPath}`);
}
