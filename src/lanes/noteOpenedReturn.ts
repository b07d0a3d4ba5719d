import type { LaneStanding } from "../../common/board/standing.js";
import { keepOpenedReturn } from "../board/openedReturns.js";
import { boardClient } from "../board/useBoard.js";

/** The operator has had this lane on screen. If its return came in late, it no longer waits for him. */
export function noteOpenedReturn(lane: LaneStanding | undefined): void {
  if (!lane?.lateReturn || lane.lateReturn.isOpened) return;
  keepOpenedReturn(lane.lateReturn.hash);
  void boardClient.getState().refresh();
}
