import type { OpsSnapshot } from "../../common/board/opsSnapshot.js";
import type { LaneDiff } from "../../common/verify/laneDiff.js";
import { isOnlyReport } from "../../common/verify/returnReport.js";
import { latestLaneReturn } from "./laneRecords.js";
import { resolveLaneVerifyState } from "./verifyState.js";

/** Begins the operator's reason to accept work of which only the report isn't committed. */
export const LEFT_REPORT = "Only its report isn't committed, and it stays out of my branch.";

type Changes = Pick<LaneDiff, "workspace" | "onlyUncommitted" | "files">;

/**
 * Whether the report that the agent's newest return names is all that isn't committed. An edit of a
 * file that was there before is no report.
 */
export function leavesReport(
  ops: OpsSnapshot | null,
  taskId: string,
  agentId: string,
  diff: Changes | null,
): boolean {
  const left = diff?.files.find(({ path }) => path === diff.onlyUncommitted);
  if (!ops || !diff || left?.status !== "??") return false;
  const returned = latestLaneReturn(ops, taskId, agentId);
  return isOnlyReport(returned, diff.workspace, [left.path]);
}

/** The same, for work that can be accepted so. What else the agent did needs its checks first. */
export function leavesOnlyReport(
  ops: OpsSnapshot | null,
  taskId: string,
  agentId: string,
  diff: Changes | null,
): boolean {
  if (!leavesReport(ops, taskId, agentId, diff)) return false;
  const { kind } = resolveLaneVerifyState(ops, taskId, agentId);
  return diff?.files.length === 1 || kind === "passed" || kind === "no_exam";
}
