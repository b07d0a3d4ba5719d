import type { OpsSnapshot } from "../../common/board/opsSnapshot.js";
import type { LaneDiff } from "../../common/verify/laneDiff.js";
import { isOnlyReport } from "../../common/verify/returnReport.js";
import { latestLaneReturn } from "./laneRecords.js";

/** Begins the operator's reason to accept work of which only the report isn't committed. */
export const LEFT_REPORT = "Only its report isn't committed, and it stays out of my branch.";

/** Whether the report that the agent's newest return names is all that isn't committed. */
export function leavesReport(
  ops: OpsSnapshot | null,
  taskId: string,
  agentId: string,
  diff: Pick<LaneDiff, "workspace" | "onlyUncommitted"> | null,
): boolean {
  if (!ops || diff?.onlyUncommitted === undefined) return false;
  const returned = latestLaneReturn(ops, taskId, agentId);
  return isOnlyReport(returned, diff.workspace, [diff.onlyUncommitted]);
}
