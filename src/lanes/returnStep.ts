import type { OpsSnapshot } from "../../common/board/opsSnapshot.js";
import type { LaneStanding, ReturnAct } from "../../common/board/standing.js";
import type { LaneDiff } from "../../common/verify/laneDiff.js";
import { leavesReport } from "./leftReport.js";
import { latestVerifyOnPin, resolveLaneVerifyState, type VerifyState } from "./verifyState.js";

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
  const step = STEPS[kind];
  if (step !== "accept") return step;
  // Work that isn't committed, or not on its branch, can't be merged, so no check of it counts.
  const {
    workspaceClean,
    isUnpushed = false,
    isOffBranch,
  } = latestVerifyOnPin(ops, taskId, agent) ?? {};
  if (workspaceClean === false) return uncommittedStep(isCommitRefused || isUnpushed);
  return isOffBranch ? "requestChanges" : "accept";
}

/**
 * Whether an agent left work uncommitted. Once it has committed some, the rest may come from the
 * checks, which agents run too. Then only the operator's own run of them tells.
 */
export function leavesWork(
  ops: OpsSnapshot | null,
  taskId: string,
  { agent, isCommitRefused }: Pick<LaneStanding, "agent" | "isCommitRefused">,
  diff: LaneDiff | null,
): boolean {
  if (!diff?.uncommitted) return false;
  const isCertain =
    isCommitRefused ||
    diff.unpushed.length > 0 ||
    diff.commit === diff.base ||
    leavesReport(ops, taskId, agent, diff);
  return isCertain || STEPS[resolveLaneVerifyState(ops, taskId, agent).kind] !== "checks";
}

/** The agent commits its work itself, unless it isn't allowed to. Then only the operator can. */
export function uncommittedStep(isForOperator: boolean): ReturnAct {
  return isForOperator ? "checks" : "requestChanges";
}

/** If running the checks again can't change the result, the operator has to decide. */
const STEPS: Readonly<Record<VerifyState["kind"], ReturnAct>> = {
  never_run: "checks",
  running: "checks",
  stale: "checks",
  untrusted: "checks",
  infra_blocked: "checks",
  failed: "requestChanges",
  scope_violated: "requestChanges",
  passed: "accept",
  no_target: "accept",
  no_exam: "accept",
  legacy_record: "checks",
  policy_unchecked: "accept",
  pin_drift: "accept",
  pin_mismatch: "accept",
  pin_unanchored: "accept",
};
