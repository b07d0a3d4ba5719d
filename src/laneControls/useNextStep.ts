import type { OpsSnapshot } from "../../common/board/opsSnapshot.js";
import { type LaneStanding, lacksCommit, type StandingAct } from "../../common/board/standing.js";
import { LEFT_REPORT, leavesOnlyReport, leavesReport } from "../lanes/leftReport.js";
import { leavesWork, uncommittedStep } from "../lanes/returnStep.js";
import { useLaneDiff } from "../lanes/useLaneDiff.js";

interface Question {
  ops: OpsSnapshot | null;
  boardFolderPath: string | null;
  taskId: string;
  lane: LaneStanding | undefined;
}

/**
 * The next step with a lane. Git also shows returned work that isn't committed, before any check of
 * it.
 */
export function useNextStep({ lane, ...place }: Question): {
  next: StandingAct | undefined;
  /** The agent has to commit something first. */
  isForAgent: boolean;
  /** Why returned work can be accepted as it is, in the operator's words. */
  acceptReason?: string;
} {
  const isReturned = lane?.stage === "returned" && lane.acts.includes("accept");
  const isAccepted = lane?.stage === "accepted";
  const diff = useLaneDiff({ ...place, agentId: isReturned || isAccepted ? lane.agent : null });
  const isLeft = (judge: typeof leavesReport) =>
    isReturned && judge(place.ops, place.taskId, lane.agent, diff.value);
  if (isLeft(leavesOnlyReport)) {
    return { next: "accept", isForAgent: false, acceptReason: LEFT_REPORT };
  }
  const leaves = isReturned && leavesWork(place.ops, place.taskId, lane, diff.value);
  if (leaves && !isLeft(leavesReport)) {
    const isForOperator = lane.isCommitRefused || diff.value?.unpushed.length !== 0;
    return { next: uncommittedStep(isForOperator), isForAgent: !isForOperator };
  }
  const isUncommitted = isAccepted && (lacksCommit(lane) || diff.value?.uncommitted === true);
  // Its agent only reported something, or the operator has merged it by hand.
  const isNothingLeft = isReturned && diff.value?.files.length === 0;
  return {
    next: lane?.acts[0],
    isForAgent: isUncommitted && !lane.isCommitRefused,
    ...(isNothingLeft && { acceptReason: "There is nothing to merge." }),
  };
}
