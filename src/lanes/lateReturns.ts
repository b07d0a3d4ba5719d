import type { TaskStanding } from "../../common/board/standing.js";
import { noteOpenedReturns } from "../board/openedReturns.js";
import { boardClient } from "../board/useBoard.js";

/** The operator has opened the task, so what came in late on it no longer waits for him. */
export function noteTaskOpened({ lanes }: TaskStanding): void {
  const unopened = lanes.flatMap(({ lateReturn }) =>
    lateReturn && !lateReturn.isOpened ? lateReturn.hash : [],
  );
  if (unopened.length === 0) return;
  noteOpenedReturns(unopened);
  void boardClient.getState().refresh();
}
