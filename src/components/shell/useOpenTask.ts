import { useCallback } from "react";
import { isWebShell } from "../../lib/bridge.js";
import { useGoTo } from "../../lib/goTo.js";
import type { RecentTask } from "../../newTask/recentTasks.js";

/** Opens a task: its card on My work, or its page in a browser. */
export function useOpenTask(): (task: Pick<RecentTask, "taskId" | "projectId">) => void {
  const goTo = useGoTo();
  return useCallback(
    ({ taskId, projectId }) => {
      // The number makes each request new, in case the operator has closed the card since the last
      // one.
      const state = { focusTaskId: taskId, focusNonce: Date.now() };
      if (isWebShell()) goTo(`/project/${projectId}`);
      else goTo("/ledger", { state });
    },
    [goTo],
  );
}
