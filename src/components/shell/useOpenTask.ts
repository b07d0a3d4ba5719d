import { useCallback } from "react";
import { newFocus } from "../../board/focusRequests.js";
import { isWebShell } from "../../lib/bridge.js";
import { useGoTo } from "../../lib/goTo.js";
import type { RecentTask } from "../../newTask/recentTasks.js";

/** Opens a task: its card on My work, or its page in a browser. */
export function useOpenTask(): (task: Pick<RecentTask, "taskId" | "projectId">) => void {
  const goTo = useGoTo();
  return useCallback(
    ({ taskId, projectId }) => {
      if (isWebShell()) goTo(`/project/${projectId}`);
      else goTo("/ledger", { state: newFocus(taskId) });
    },
    [goTo],
  );
}
