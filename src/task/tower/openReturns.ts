import type { OpsSnapshot, RecentSignal } from "../../../common/board/opsSnapshot.js";
import { latestDispatchFor, signalsOfRound } from "../../lanes/laneRecords.js";
import { assignmentStatusClass } from "./narration.js";

/** The operator merged the task's work after this record, or accepted it in spite of its checks. */
export function isTakenSince(
  { taskId, chainPosition = Infinity }: { taskId: string; chainPosition?: number },
  { promotions, acceptOverrides }: OpsSnapshot,
): boolean {
  return [...promotions, ...acceptOverrides].some(
    (taken) => taken.taskId === taskId && taken.chainPosition > chainPosition,
  );
}

/**
 * Whether the operator has to decide on a return that the record withheld. Agents write a return into
 * two files, and only one of the two is accepted: then the other asks for nothing. Neither does one
 * from before the agent was sent out again.
 */
export function awaitsDecision(signal: RecentSignal, ops: OpsSnapshot): boolean {
  const { taskId, agent, chainPosition = Infinity } = signal;
  const isAccepted = (other: RecentSignal) => assignmentStatusClass(other) === "absent";
  return (
    !isAccepted(signal) &&
    !isTakenSince(signal, ops) &&
    chainPosition > (latestDispatchFor(ops, taskId, agent)?.chainPosition ?? 0) &&
    !signalsOfRound(ops, taskId, agent).some(isAccepted)
  );
}
