/*
 * Lets the operator look for returned agents on demand. The hook wraps one check in a busy flag,
 * and the check reads the board record, has takeInBoard update the project and then posts one
 * message to the thread. A missing bridge, a missing folder and an error while reading also end in
 * a message instead of a rejected promise. The stored crew is compared before and after to count
 * the new returns.
 */
import { useCallback, useState } from "react";
import { boardClient } from "../../board/useBoard.js";
import { isWebShell } from "../../lib/bridge.js";
import { plainErrorText } from "../../lib/errorTexts.js";
import { projectsStore } from "../../project/projectsStore.js";
import { type TaskPageStore, useTaskPageStore } from "../state/taskPageStore.js";
import {
  bridgeUnavailable,
  checkedReport,
  checkFailed,
  noProjectFolder,
  type Report,
} from "./returnCheckMessages.js";
import { takeInBoard } from "./takeInBoard.js";

interface ReturnCheck {
  /**
   * Checks for returns now and reports the result in the thread. Returns how many agents have newly
   * returned.
   */
  check(): Promise<number>;
  isChecking: boolean;
}

export function useReturnCheck(projectId: string): ReturnCheck {
  const page = useTaskPageStore();
  const [isChecking, setIsChecking] = useState(false);
  // Stays the same function until the project or the page store changes. The `finally` clears the
  // flag even if the check throws.
  const check = useCallback(async () => {
    setIsChecking(true);
    try {
      return await checkReturns(projectId, page);
    } finally {
      setIsChecking(false);
    }
  }, [projectId, page]);
  return { check, isChecking };
}

async function checkReturns(projectId: string, page: TaskPageStore): Promise<number> {
  const { get, appendChat } = projectsStore.getState();
  // The report's `name` goes into the id and is kept out of the message itself. The time tells
  // repeated checks apart.
  const say = ({ name, ...message }: Report) =>
    appendChat(projectId, {
      id: `m-return-check-${name}${projectId}-${Date.now()}`,
      ...message,
    });
  const { folderPath: boardFolderPath, readRecord } = boardClient.getState();
  if (isWebShell() || !boardFolderPath) {
    say(isWebShell() ? bridgeUnavailable : noProjectFolder);
    return 0;
  }
  // Has to be taken before takeInBoard, which stores the new statuses.
  const returnedBefore = returnedAgents(projectId);
  try {
    const ops = await readRecord();
    // Only the record is read anew. The runs are those of the page's last board read, or none if
    // there was no read yet.
    const { runs = [] } = page.getState().boardRead ?? {};
    const found = takeInBoard(projectId, { boardFolderPath, ops, runs }, page);
    // Is fetched after the update, so the report names the agents still out by their new statuses.
    const crew = get(projectId)?.crewStatus ?? [];
    say(checkedReport({ crew, found, ops, boardFolderPath }));
  } catch (error) {
    say(checkFailed(plainErrorText(error)));
  }
  // With codex returned before, and codex and one more agent after, the result is 1. The
  // comparison also runs after an error.
  return returnedAgents(projectId).filter((id) => !returnedBefore.includes(id)).length;
}

function returnedAgents(projectId: string): string[] {
  const crew = projectsStore.getState().get(projectId)?.crewStatus ?? [];
  return crew.filter(({ status }) => status === "returned").map(({ id }) => id);
}
