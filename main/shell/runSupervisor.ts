/*
 * Joins the modules that run agents to the shell. At the start, begin gives them the data folder
 * and the receiver of run events; the other members are their own functions, passed on unchanged.
 * pushRunEvents makes such a receiver from the shell's windows and its list of live runs.
 */
import { join } from "node:path";
import { setRunConsentStorePath } from "../agents/launchConsent.js";
import { loadBudgetCeilingIntoEnv } from "../runs/budget/budgetCeiling.js";
import { surveyAtStartUp } from "../runs/leftovers/startupLeftovers.js";
import { listRuns, stopRun } from "../runs/runControls.js";
import { flushRunHistory, type RunEventSink, setRunEventSink } from "../runs/runRecords.js";
import { listLiveRuns, recordLiveRunsAtQuit, stopLiveRuns } from "../runs/runsAtQuit.js";
import type { Shell } from "./shell.js";
import type { RunSupervisor } from "./supervisedRuns.js";
import { createTaskbarPainter } from "./taskbar.js";

export const runSupervisor: RunSupervisor = {
  begin(dataFolder, onRunEvent) {
    loadBudgetCeilingIntoEnv(budgetCeilingFile(dataFolder));
    setRunConsentStorePath(dataFolder);
    setRunEventSink(onRunEvent);
    // Not awaited, so begin returns while the survey is still going on.
    void surveyAtStartUp();
  },
  listRuns,
  stopRun,
  listLiveRuns,
  stopLiveRuns,
  recordLiveRunsAtQuit,
  flushRunHistory,
};

export function budgetCeilingFile(dataFolder: string): string {
  return join(dataFolder, "budget-ceiling.json");
}

/** Sends every change of a run to all windows, and updates the taskbar. */
export function pushRunEvents({ desktop, runs }: Shell): RunEventSink {
  const paintTaskbar = createTaskbarPainter();
  return (event) => {
    const windows = desktop.windows.all();
    for (const window of windows) window.push("run:event", event);
    // The number comes from the current list, not from the event. Without an open window the
    // painter receives undefined.
    paintTaskbar(windows[0], runs.listLiveRuns().length);
  };
}
