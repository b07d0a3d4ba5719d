import type { RunRecord } from "../../common/runs/runs.js";
import { getTavrinBridge } from "../lib/bridge.js";
import { notify } from "../lib/notify.js";
import { stopRunAction } from "./runActions.js";

/**
 * The actions of the buttons on a run. They return nothing about its new state, which arrives as an
 * event.
 */

export function stopRun(run: Pick<RunRecord, "runId" | "taskId">): void {
  void stopRunAction(run, getTavrinBridge()?.stopAgentRun, notify);
}
