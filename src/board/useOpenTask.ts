import { useCallback } from "react";
import { isWebShell } from "../lib/bridge.js";
import { useGoTo } from "../lib/goTo.js";
import { newFocus } from "./focusRequests.js";
import { boardClient } from "./useBoard.js";

interface OpenedTask {
  taskId: string;
  projectId?: string;
}

/**
 * Opens a task: its card on My work, or its page in a browser and once its file has left the board.
 */
export function useOpenTask(): (task: OpenedTask) => void {
  const goTo = useGoTo();
  return useCallback(
    ({ taskId, projectId }) => {
      const isGone = projectId && !boardClient.getState().packetsById.has(taskId);
      if (isWebShell() || isGone) goTo(`/project/${projectId}`);
      else goTo("/ledger", { state: newFocus(taskId) });
    },
    [goTo],
  );
}
