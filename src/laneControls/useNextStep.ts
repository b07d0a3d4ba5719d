import type { OpsSnapshot } from "../../common/board/opsSnapshot.js";
import type { LaneStanding, StandingAct } from "../../common/board/standing.js";
import { type MergeObstacle, mergeObstacle, mergeObstacles } from "../lanes/mergeObstacle.js";
import { type LaneDiffRead, useLaneDiff } from "../lanes/useLaneDiff.js";
import { useAreChecksRunning } from "./useRunningCheck.js";

interface NextStep {
  next: StandingAct | undefined;
  /** Why work that the agent returned, or the operator accepted, can't be merged as it is. */
  obstacle: MergeObstacle | undefined;
}

interface Question {
  ops: OpsSnapshot | null;
  boardFolderPath: string | null;
  taskId: string;
  lane: LaneStanding | undefined;
}

/** The next step with a lane, also by what git finds in its copy. */
export function useNextStep({ lane, ...place }: Question): NextStep {
  const isJudged = lane && (lane.stage === "accepted" || lane.acts.includes("accept"));
  const diff = useLaneDiff({ ...place, agentId: isJudged ? lane.agent : null });
  const isReturned = lane?.stage === "returned";
  const areRunning = useAreChecksRunning({ ...place, agentId: isReturned ? lane.agent : null });
  const step = nextStepOf(place.ops, place.taskId, lane, diff);
  // Until they have ended, their last result advises nothing.
  return areRunning ? { ...step, next: "checks" } : step;
}

export function nextStepOf(
  ops: OpsSnapshot | null,
  taskId: string,
  lane: LaneStanding | undefined,
  diff: LaneDiffRead,
): NextStep {
  const [next] = lane?.acts ?? [];
  if (lane?.stage !== "returned" && lane?.stage !== "accepted")
    return { next, obstacle: undefined };
  const obstacle = mergeObstacle(ops, taskId, lane, diff);
  const canAccept = lane.acts.includes("accept");
  return { next: (canAccept && obstacle && mergeObstacles[obstacle].next) || next, obstacle };
}
