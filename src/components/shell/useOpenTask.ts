import { useCallback } from "react";
import { isWebShell } from "../../lib/bridge.js";
import { useGoTo } from "../../lib/goTo.js";
import type { RecentTask } from "../../newTask/recentTasks.js";

/** Leads to a task: to its card on My work, or to its page in a browser. */
export function useOpenTask(): (task: Pick<RecentTask, "taskId" | "projectId">) => void {
  const goTo = useGoTo();
  return useCallback(
    ({ taskId, projectId }) => {
      // Its card may have been closed since the last time.
      const state = { focusTaskId: taskId, focusNonce: Date.now() };
      if (isWebShell()) goTo(`/project/${projectId}`);
      else goTo("/ledger", { state });
    },
    [goTo],
  );
}
