import { useEffect } from "react";
import type { TaskStanding } from "../../common/board/standing.js";
import { noteOpenedReturns } from "../board/openedReturns.js";
import { useBoard } from "../board/useBoard.js";

/** For a view of one task. The operator has opened it, so its late returns no longer wait for him. */
export function useOpenedReturns({ lanes }: TaskStanding): void {
  const refresh = useBoard((board) => board.refresh);
  const unopened = lanes
    .flatMap(({ lateReturn }) => (lateReturn && !lateReturn.isOpened ? lateReturn.hash : []))
    .join(" ");
  useEffect(() => {
    if (unopened === "") return;
    noteOpenedReturns(unopened.split(" "));
    void refresh();
  }, [unopened, refresh]);
}
