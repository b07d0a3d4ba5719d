/**
 * Decides from a snapshot whether a lane's returned work counts as verified. This only determines
 * what the operator sees and can choose. The main process applies the same rules to the whole
 * record when he accepts, and has the last word. Both are tested with the same table of cases.
 */

import { safeAgentSlug } from "../../common/board/lanes.js";
import type { OpsSnapshot, RecentDispatch, RecentVerify } from "../../common/board/opsSnapshot.js";
import type { ReturnAct } from "../../common/board/standing.js";
import { textOrAbsent, textOrEmpty } from "../../common/lib/json.js";
import {
  noChecksReason,
  STARTED_WITHOUT_CHECKS,
  sameWorkspacePath,
  VERIFY_FAULTS,
} from "../../common/verify/verifyPass.js";
import { acceptedWork } from "./acceptedWork.js";
import {
  highestChainPositioned,
  isLaneRecordFor,
  laneDispatches,
  latestReturnAt,
  type Positioned,
  taskVerifies,
} from "./laneRecords.js";

export type VerifyState =
  | { kind: "no_target"; reason: "no_dispatch" | "no_trusted_pin" }
  /**
   * The lane's copy was never checked, or had no checks before its newest start. `areNew` is set if the
   * work itself brought them.
   */
  | { kind: "never_run"; areNew?: true }
  /** Checks are running. Only the page that started them knows this. */
  | { kind: "running" }
  | { kind: "untrusted"; details: readonly string[] }
  /** The last check is older than the newest start or return, or than the agent's last commit. */
  | { kind: "stale"; hasNewCommits?: true }
  /** The entry was written before the number of checks was recorded. */
  | { kind: "legacy_record" }
  /** Also without a check run, if there is none to run. `reason` tells why none ran, if it is known. */
  | { kind: "no_exam"; details: readonly string[]; reason?: string }
  | { kind: "failed"; summary: string; failCount: number; checkCount: number }
  /** The checks couldn't give a result because of a problem with the environment. */
  | { kind: "infra_blocked"; summary: string; infraCount: number; checkCount: number }
  | { kind: "policy_unchecked"; summary: string; reason: string }
  | { kind: "scope_violated"; summary: string; details: readonly string[] }
  /** The checks themselves were changed after the start. */
  | { kind: "pin_drift"; details: readonly string[] }
  | { kind: "pin_mismatch"; details: readonly string[] }
  | { kind: "pin_unanchored"; details: readonly string[] }
  | { kind: "passed"; checkCount: number; caveats?: readonly string[] };

/**
 * The operator's next step with a return, by its checks alone. If running them again can't change the
 * result, he has to decide.
 */
export const STEP_BY_CHECKS: Readonly<Record<VerifyState["kind"], ReturnAct>> = {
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

type TrustedPin =
  | {
      ok: true;
      workspacePath: string;
      /** The lane's branch. */
      branch: string;
      packetPath: string;
      dispatchId: string;
      dispatchPosition: number;
      dispatchAt: string;
      /** Missing unless the lane began without checks. */
      hasChecksNow: boolean | undefined;
    }
  | { ok: false; reason: "no_dispatch" | "no_trusted_pin" };

/** The copy named by the lane's newest dispatch. An older one is never used instead. */
export function trustedDispatchPin(
  ops: OpsSnapshot | null,
  taskId: string,
  agent: string,
): TrustedPin {
  const dispatches = ops ? laneDispatches(ops, taskId, agent) : [];
  if (dispatches.length === 0) return { ok: false, reason: "no_dispatch" };
  const dispatch = highestChainPositioned<RecentDispatch>(dispatches);
  const workspacePath = textOrAbsent(dispatch?.pin?.sandboxWorkspace);
  if (!dispatch || !workspacePath) return { ok: false, reason: "no_trusted_pin" };
  return {
    ok: true,
    workspacePath,
    branch: textOrEmpty(dispatch.pin?.sandboxBranch),
    packetPath: dispatch.packetPath,
    dispatchId: dispatch.id,
    dispatchPosition: dispatch.chainPosition,
    dispatchAt: dispatch.at,
    hasChecksNow: dispatch.hasChecksNow,
  };
}

export function resolveLaneVerifyState(
  ops: OpsSnapshot | null,
  taskId: string,
  agent: string,
): VerifyState {
  const accepted = acceptedWork(ops, taskId);
  const isChanged =
    accepted?.fate.kind === "newCommits" &&
    safeAgentSlug(accepted.agent ?? "") === safeAgentSlug(agent);
  if (isChanged) return { kind: "stale", hasNewCommits: true };
  const state = recordedVerifyState(ops, taskId, agent);
  const isOfWork = state.kind === "passed" || state.kind === "failed";
  const isOlder = isOfWork && latestVerifyOnPin(ops, taskId, agent)?.hasNewCommits;
  return isOlder ? { kind: "stale", hasNewCommits: true } : state;
}

/** The same by the record alone, which doesn't tell what the agent has committed since. */
export function recordedVerifyState(
  ops: OpsSnapshot | null,
  taskId: string,
  agent: string,
): VerifyState {
  if (!ops) return { kind: "no_target", reason: "no_dispatch" };
  const pin = trustedDispatchPin(ops, taskId, agent);
  if (!pin.ok) return { kind: "no_target", reason: pin.reason };
  const verifies = verifiesOnPin(ops, taskId, pin.workspacePath);
  if (verifies.length === 0) return unchecked(ops, taskId, agent, pin);
  const verify = highestChainPositioned(verifies);
  if (!verify) {
    return { kind: "untrusted", details: ["verify record has no trusted chain position"] };
  }
  if (verify.chainPosition <= pin.dispatchPosition) {
    // Where no checks were found, none have judged older work.
    return verifies.every(VERIFY_FAULTS.noChecks)
      ? unchecked(ops, taskId, agent, pin)
      : { kind: "stale" };
  }
  const fault = faultOf(verify);
  if (fault) return fault;
  // A withheld return counts too: whatever the agent returned, its work may have changed.
  if (verify.chainPosition <= latestReturnAt(ops, taskId, agent)) return { kind: "stale" };
  const caveats = verify.checkInputs?.caveats.filter((caveat) => caveat !== "") ?? [];
  const checkCount = verify.checkCount ?? 0;
  return { kind: "passed", checkCount, ...(caveats.length > 0 && { caveats }) };
}

/** Returned work that no checks have judged. If there are none to run, that is known without a run. */
function unchecked(
  ops: OpsSnapshot,
  taskId: string,
  agent: string,
  { dispatchPosition, hasChecksNow }: Extract<TrustedPin, { ok: true }>,
): VerifyState {
  if (latestReturnAt(ops, taskId, agent) < dispatchPosition) return { kind: "never_run" };
  if (hasChecksNow) return { kind: "never_run", areNew: true };
  // A review needs a commit that a check run has seen.
  const mayNeedReview =
    ops.gauntletArmingIntegrity !== "verified" ||
    ops.gauntletArmedLanes.some((lane) => isLaneRecordFor(lane, taskId, agent));
  return hasChecksNow === undefined || mayNeedReview
    ? { kind: "never_run" }
    : { kind: "no_exam", details: [], reason: STARTED_WITHOUT_CHECKS };
}

/**
 * The newest verification that has seen the agent's newest return. An older one tells nothing of what
 * lies in its copy now.
 */
export function latestVerifyOfReturn(
  ops: OpsSnapshot | null,
  taskId: string,
  agent: string,
): Positioned<RecentVerify> | undefined {
  const verify = latestVerifyOnPin(ops, taskId, agent);
  const hasSeen = ops && verify && verify.chainPosition > latestReturnAt(ops, taskId, agent);
  return hasSeen ? verify : undefined;
}

/** The newest verification of the lane's current copy. */
export function latestVerifyOnPin(
  ops: OpsSnapshot | null,
  taskId: string,
  agent: string,
): Positioned<RecentVerify> | undefined {
  const pin = trustedDispatchPin(ops, taskId, agent);
  return ops && pin.ok
    ? highestChainPositioned(verifiesOnPin(ops, taskId, pin.workspacePath))
    : undefined;
}

function verifiesOnPin(ops: OpsSnapshot, taskId: string, workspace: string): RecentVerify[] {
  return taskVerifies(ops, taskId).filter((verify) =>
    sameWorkspacePath(verify.workspace, workspace),
  );
}

/**
 * Why a verification doesn't count as passed. If there are several reasons, the first one is shown.
 */
function faultOf(verify: RecentVerify): VerifyState | undefined {
  const { summary, pinDetails: details, pinStatus } = verify;
  const { checkCount = 0, failCount = 0, infraCount = 0, policyError = "" } = verify;
  if (pinStatus === "pin_unverifiable") return { kind: "untrusted", details };
  if (VERIFY_FAULTS.uncounted(verify)) return { kind: "legacy_record" };
  if (VERIFY_FAULTS.noChecks(verify)) {
    const reason = noChecksReason(verify);
    // Where there never were any, none can have changed.
    const changes = verify.startedWithoutChecks ? [] : details;
    return { kind: "no_exam", details: changes, ...(reason && { reason }) };
  }
  if (VERIFY_FAULTS.checksFailed(verify)) {
    return { kind: "failed", summary, failCount, checkCount };
  }
  if (VERIFY_FAULTS.checksNotRun(verify)) {
    return { kind: "infra_blocked", summary, infraCount, checkCount };
  }
  if (VERIFY_FAULTS.notPassed(verify)) {
    return { kind: "failed", summary, failCount: 0, checkCount };
  }
  if (VERIFY_FAULTS.policyUnchecked(verify)) {
    return { kind: "policy_unchecked", summary, reason: policyError };
  }
  if (VERIFY_FAULTS.policyViolated(verify)) {
    return { kind: "scope_violated", summary, details };
  }
  if (pinStatus !== "intact") return { kind: PIN_STATES[pinStatus], details };
  return VERIFY_FAULTS.pinCaveats(verify) ? { kind: "pin_unanchored", details } : undefined;
}

const PIN_STATES = {
  drift: "pin_drift",
  workspace_mismatch: "pin_mismatch",
  unpinned: "pin_unanchored",
} as const;

/** The state of a lane's checks, and the dispatch that it refers to. */
export interface LaneVerifyRecord {
  state: VerifyState;
  pin: Extract<TrustedPin, { ok: true }> | null;
}

export function laneVerifyRecord(
  ops: OpsSnapshot | null,
  taskId: string,
  agent: string,
): LaneVerifyRecord {
  const pin = trustedDispatchPin(ops, taskId, agent);
  return { state: resolveLaneVerifyState(ops, taskId, agent), pin: pin.ok ? pin : null };
}

/** The lane has no checks, and nobody has tried to run any on its newest return. */
export function hasNoneToRun(ops: OpsSnapshot, taskId: string, agent: string): boolean {
  const pin = trustedDispatchPin(ops, taskId, agent);
  return pin.ok && pin.hasChecksNow === false && !latestVerifyOfReturn(ops, taskId, agent);
}

/** Nobody has to be asked to run checks on such work. */
export function beganWithoutChecks(state: VerifyState | undefined): boolean {
  return state?.kind === "no_exam" && state.reason === STARTED_WITHOUT_CHECKS;
}

/** True if checks were run, whatever their result. */
export function isVerifyAttempted({ kind }: VerifyState): boolean {
  return kind !== "no_target" && kind !== "never_run" && kind !== "running";
}
