import type { OpsSnapshot, RecentSignal } from "../../../common/opsSnapshot.js";
import { latestDispatchFor, signalsOfRound } from "../../lanes/laneRecords.js";
import { assignmentStatusClass } from "./narration.js";

/**
 * Whether the operator has to decide on a return that wasn't taken as an assignment's answer. Agents write a return into two files, and only one of the
 * two is taken: then the other asks for nothing. Neither does one from before the agent was sent out
 * again, or before the task's work was merged.
 */
export function awaitsDecision(signal: RecentSignal, ops: OpsSnapshot): boolean {
  if (assignmentStatusClass(signal) === "absent") return false;
  const { taskId, agent, chainPosition = Infinity } = signal;
  const isPast =
    chainPosition < (latestDispatchFor(ops, taskId, agent)?.chainPosition ?? 0) ||
    [...ops.promotions, ...ops.acceptOverrides].some(
      (end) => end.taskId === taskId && end.chainPosition > chainPosition,
    );
  return (
    !isPast &&
    !signalsOfRound(ops, taskId, agent).some((other) => assignmentStatusClass(other) === "absent")
  );
}
