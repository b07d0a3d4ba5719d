import { useCallback } from "react";
import type { TaskSource } from "../../analytics/analyticsEvents.js";
import { isWebShell } from "../../lib/bridge.js";
import { useGoTo } from "../../lib/goTo.js";
import { openNewTaskSheet } from "../../newTask/newTaskSheetStore.js";

/** Opens the form for a new task: a sheet over the page or, in a browser, a separate page. */
export function useOpenNewTask(): (source: TaskSource) => void {
  const goTo = useGoTo();
  return useCallback(
    (source) => (isWebShell() ? goTo("/build") : openNewTaskSheet(source)),
    [goTo],
  );
}
