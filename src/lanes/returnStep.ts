import type { OpsSnapshot } from "../../common/board/opsSnapshot.js";
import type { ReturnAct } from "../../common/board/standing.js";
import { checkedObstacle, mergeObstacles } from "./mergeObstacle.js";
import { latestVerifyOfReturn, resolveLaneVerifyState, STEP_BY_CHECKS } from "./verifyState.js";

/** Why accepted work has to be checked again before it can be merged. */
export const WORKED_SINCE_CHECKS = "its agent has worked on it since the checks ran";

/** The operator's next step with an agent's return, also after he accepted it. */
export function returnStep(
  ops: OpsSnapshot | null,
  taskId: string,
  agent: string,
  isCommitRefused: boolean,
  isAccepted: boolean,
): ReturnAct {
  const { kind } = resolveLaneVerifyState(ops, taskId, agent);
  if (isAccepted) return kind === "stale" ? "checks" : "accept";
  const step = STEP_BY_CHECKS[kind];
  if (step !== "accept") return step;
  const obstacle = checkedObstacle(latestVerifyOfReturn(ops, taskId, agent), isCommitRefused);
  return (obstacle && mergeObstacles[obstacle].next) ?? step;
}
