import { useCallback } from "react";
import type { TaskSource } from "../../analytics/analyticsEvents.js";
import { isWebShell } from "../../lib/bridge.js";
import { useGoTo } from "../../lib/goTo.js";
import { openNewTaskSheet } from "../../newTask/newTaskSheetStore.js";

/** Leads to where a task is written: a sheet over the page, or a page of its own in a browser. */
export function useOpenNewTask(): (source: TaskSource) => void {
  const goTo = useGoTo();
  return useCallback(
    (source) => (isWebShell() ? goTo("/build") : openNewTaskSheet(source)),
    [goTo],
  );
}
