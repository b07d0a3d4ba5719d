import type { OpsSnapshot, RecentSignal } from "../../../common/board/opsSnapshot.js";
import { acceptedWork } from "../../lanes/acceptedWork.js";
import {
  claimedState,
  dispatchBefore,
  isLaneRecordFor,
  latestDispatchFor,
  signalsOfRound,
} from "../../lanes/laneRecords.js";
import { assignmentStatusClass } from "./narration.js";

const isBound = (signal: RecentSignal) => assignmentStatusClass(signal) === "absent";

/**
 * The agents' reports as the operator reads them. Agents write a return into two files, and of a copy
 * that the record withheld nothing is told. One that names its own dispatch reads like any other.
 */
export function toldSignals(ops: OpsSnapshot): readonly RecentSignal[] {
  return ops.recentSignals.flatMap((signal) => {
    if (isBound(signal)) return signal;
    if (isCopy(signal, ops)) return [];
    const state = claimedState(ops, signal);
    if (state === undefined) return signal;
    const { assignmentStatus: _withheld, ...own } = signal;
    return { ...own, state };
  });
}

function isCopy(signal: RecentSignal, ops: OpsSnapshot): boolean {
  const { taskId, agent, originalState } = signal;
  const round = dispatchBefore(ops, signal)?.id;
  return ops.recentSignals.some(
    (other) =>
      isBound(other) &&
      other.state === originalState &&
      isLaneRecordFor(other, taskId, agent) &&
      dispatchBefore(ops, other)?.id === round,
  );
}

/** The operator took the task's work after this record. */
export function isTakenSince(
  { taskId, chainPosition = Infinity }: { taskId: string; chainPosition?: number },
  ops: OpsSnapshot,
): boolean {
  return (acceptedWork(ops, taskId)?.chainPosition ?? 0) > chainPosition;
}

/**
 * Whether the operator has to decide whose a withheld return is. Not once the record took another one
 * of that agent, nor for one from before the agent was sent out again.
 */
export function awaitsDecision(signal: RecentSignal, ops: OpsSnapshot): boolean {
  const { taskId, agent, chainPosition = Infinity } = signal;
  return (
    !isBound(signal) &&
    !isTakenSince(signal, ops) &&
    chainPosition > (latestDispatchFor(ops, taskId, agent)?.chainPosition ?? 0) &&
    !signalsOfRound(ops, taskId, agent).some(isBound)
  );
}
