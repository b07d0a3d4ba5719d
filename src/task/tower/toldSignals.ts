import type { OpsSnapshot, RecentSignal, RecentVerify } from "../../../common/board/opsSnapshot.js";
import { sameWorkspacePath } from "../../../common/verify/verifyPass.js";
import { acceptedWork } from "../../lanes/acceptedWork.js";
import {
  claimedState,
  dispatchBefore,
  isLaneRecordFor,
  latestDispatchFor,
  signalsOfRound,
} from "../../lanes/laneRecords.js";
import { assignmentStatusClass } from "./sentenceParts.js";

const isBound = (signal: RecentSignal) => assignmentStatusClass(signal) === "absent";

/**
 * The agents' reports that the operator should see. Agents write each return into two files, and
 * the record withholds one of them; that copy is left out. A withheld return that names its agent's
 * own dispatch is treated like any other.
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

/** Finds the checks that ran on a return, and so after it. Each agent works in its own copy. */
export function isCheckOf(
  returned: Pick<RecentSignal, "taskId" | "agent" | "chainPosition">,
  ops: OpsSnapshot,
): (verify: RecentVerify) => boolean {
  const { taskId, agent } = returned;
  const dispatch = dispatchBefore(ops, returned);
  const copy = dispatch?.pin?.sandboxWorkspace;
  return ({ workspace, chainPosition, ...verify }) =>
    verify.taskId === taskId &&
    (chainPosition ?? 0) > (returned.chainPosition ?? 0) &&
    (typeof copy !== "string" || sameWorkspacePath(copy, workspace)) &&
    dispatchBefore(ops, { taskId, agent, chainPosition })?.id === dispatch?.id;
}

/**
 * Whether the operator must decide who a withheld return belongs to. He doesn't need to if the
 * record accepted another return of the same agent, or if the agent was dispatched again since.
 */
export function awaitsDecision(signal: RecentSignal, ops: OpsSnapshot): boolean {
  const { taskId, agent, chainPosition = Infinity } = signal;
  return (
    !isBound(signal) &&
    chainPosition > (acceptedWork(ops, taskId)?.chainPosition ?? 0) &&
    chainPosition > (latestDispatchFor(ops, taskId, agent)?.chainPosition ?? 0) &&
    !signalsOfRound(ops, taskId, agent).some(isBound)
  );
}
