/*
 * Sends a new task to the board and decides where the result is shown. The sheet store holds the
 * busy mark and a count of openings; the count is noted before the wait and compared after it. If
 * the same opening is still there, a problem appears in the form, and a success closes it and goes
 * to the ledger. `createdTask` reduces the board's answers to either a task id or a problem.
 */
import { useState } from "react";
import { useStore } from "zustand";
import type { AgentProfile } from "../../common/agents/agents.js";
import type { CreateTaskResult } from "../../common/board/packet/newTask.js";
import { taskIdOfFilename } from "../../common/board/packet/packet.js";
import { agentKindOf } from "../agents/agentNames.js";
import { analyticsEvents } from "../analytics/analyticsEvents.js";
import { recordUsageEvent } from "../analytics/usageStore.js";
import { newFocus } from "../board/focusRequests.js";
import { boardClient, useBoard } from "../board/useBoard.js";
import { useGoTo } from "../lib/goTo.js";
import { notify } from "../lib/notify.js";
import { sendAct } from "../lib/sendAct.js";
import { rememberTaskRepository } from "../lib/workSettings.js";
import type { NewTaskInput } from "./newTaskInput.js";
import { closeNewTaskSheet, newTaskSheetStore } from "./newTaskSheetStore.js";

export interface NewTaskOrder {
  input: NewTaskInput;
  agent: Pick<AgentProfile, "id" | "kind">;
  /** The one that the form named. */
  repository: string | null;
}

/**
 * Creates a task and opens it. If the form was closed meanwhile, only a toast reports the result.
 */
export function useCreateTask() {
  const createTask = useBoard((board) => board.createTask);
  const goTo = useGoTo();
  // Kept in the store and not in this hook, so a form opened anew also knows that a creation is
  // under way.
  const creating = useStore(newTaskSheetStore, (sheet) => sheet.creating);
  const [problem, setProblem] = useState<string | null>(null);

  /** Returns whether the task was created. */
  async function create({ input, agent, repository }: NewTaskOrder): Promise<boolean> {
    // Read straight from the store, not from the last render, so a quick second press already
    // finds the mark set below. The source is noted now because the sheet may be opened from
    // elsewhere during the wait.
    const { openCount, source, creating: isBusy } = newTaskSheetStore.getState();
    if (isBusy) return false;
    // Also read before the wait, so that the repository is remembered for the folder that was open
    // when the creation began.
    const { folderPath: boardFolderPath } = boardClient.getState();
    newTaskSheetStore.setState({ creating: true });
    setProblem(null);
    const outcome = await createdTask(() => createTask(input));
    // Cleared for both outcomes, so a refused task can be sent again.
    newTaskSheetStore.setState({ creating: false });

    const now = newTaskSheetStore.getState();
    // `open` alone would not do: a form that was closed and opened again is open too, but its
    // count differs.
    const isStillOpen = now.open && now.openCount === openCount;
    if ("problem" in outcome) {
      if (isStillOpen) setProblem(outcome.problem);
      else notify.error(outcome.problem);
      return false;
    }
    const { taskId, warning } = outcome;
    // From here on the task exists, so this and the usage event happen whether or not the form is
    // still open.
    rememberTaskRepository({ boardFolderPath, taskId }, repository);
    recordUsageEvent(
      analyticsEvents.taskCreated({
        source,
        agentKind: agentKindOf(agent),
        hasRepo: repository !== null,
      }),
    );
    // A warning comes with a success and does not replace it, so it is shown in addition.
    if (warning) notify.warning(warning);
    if (isStillOpen) {
      closeNewTaskSheet();
      goTo("/ledger", { state: newFocus(taskId) });
    } else {
      notify.success(`${taskId} was created.`);
    }
    return true;
  }

  // `setProblem` is handed out so that the form can change or clear the message itself.
  return { create, creating, problem, setProblem };
}

async function createdTask(
  create: () => Promise<CreateTaskResult>,
): Promise<{ taskId: string; warning?: string } | { problem: string }> {
  // Anything but "done" counts as a problem, and an empty message gets a general text, so the
  // operator is never shown a blank one.
  const outcome = await sendAct(create);
  if (outcome.kind !== "done") {
    return {
      problem:
        outcome.message ||
        "The task was not created, and no reason was given. Refresh the board before retrying.",
    };
  }
  // "TASK-0012-sort.md" gives "TASK-0012". Without an id there is no task to open, so the answer
  // is treated as unconfirmed even though the call was done.
  const taskId = taskIdOfFilename(outcome.answer.filename);
  if (!taskId) {
    return { problem: "The task write was not confirmed. Refresh the board before retrying." };
  }
  // Spreading a missing warning adds nothing, so the key exists only when there is a text.
  return { taskId, ...(outcome.warning && { warning: outcome.warning }) };
}
