import type { RunRecord } from "../../common/runs/runs.js";
import { getTavrinBridge } from "../lib/bridge.js";
import { notify } from "../lib/notify.js";
import { stopRunAction } from "./runActions.js";

/** What the console's buttons do. The run's new state arrives as a push. */

export function stopRun(run: Pick<RunRecord, "runId" | "taskId">): void {
  void stopRunAction(run, getTavrinBridge()?.stopAgentRun, notify);
}
