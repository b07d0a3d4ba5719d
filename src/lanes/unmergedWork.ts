import type { OpsSnapshot } from "../../common/board/opsSnapshot.js";
import { filesSeenChanged } from "../../common/board/packet/returns.js";
import type { StateRead } from "../../common/board/packet/states.js";
import { latestLaneReturn } from "./laneRecords.js";
import { standingOnBoard } from "./standingOnBoard.js";

/**
 * Whether the operator's branch lacks accepted work on the task, or changes that wait for his
 * verdict. What came back once he had chosen another agent's work doesn't count.
 */
export function isWorkUnmerged(ops: OpsSnapshot, taskId: string, state: StateRead): boolean {
  const { lanes } = standingOnBoard({ ops, taskId, state, runs: null });
  return lanes.some(({ agent, stage, lateReturn }) => {
    if (stage === "accepted") return true;
    if (lateReturn || (stage !== "returned" && stage !== "ended")) return false;
    return (filesSeenChanged(latestLaneReturn(ops, taskId, agent)?.scopeNote) ?? 0) > 0;
  });
}
