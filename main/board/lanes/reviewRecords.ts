/*
 * Builds the records of an adversarial review and validates them when they are read back from the
 * chain. A review runs from an opened round to a verdict and then to the operator's verification,
 * and each later record holds the id of the one before it. A stand-down is separate and names the
 * dispatch that made the review binding. Both readers look at one record at a time and return
 * undefined for a bad one, so whether an id refers to a fitting earlier record has to be checked
 * by the caller.
 */
import type { BoardEventRecord } from "../../../common/board/boardRecord.js";
import {
  GAUNTLET_HEAD_RE,
  GAUNTLET_STAND_DOWN_ACTION,
  type GauntletOperatorVerified,
  type GauntletRecord,
  type GauntletRoundOpened,
  type GauntletStandDown,
  type GauntletVerdict,
} from "../../../common/board/laneReviews.js";
import type { LaneTarget } from "../../../common/board/lanes.js";
import { readsAsDate } from "../../platform/times.js";
import {
  chainPlaceOf,
  isAgentId,
  isBlank,
  isLaneTarget,
  isOneLine,
  isOperatorText,
  newRecordId,
  textFields,
  type Unchained,
} from "./fields.js";

/**
 * How the records of adversarial reviews are written and validated. Members stand in the order in
 * which they are written. A single invalid record makes all reviews of the board invalid.
 */

export function roundOpenedRecord(
  lane: LaneTarget,
  review: Pick<GauntletRoundOpened, "adversary" | "round" | "reviewedHead" | "priorState">,
  at = new Date(),
): Unchained<GauntletRoundOpened> {
  // The shared members are spread in between `state` and `at`, which fixes their place in the
  // written order. Moving the spread would change that order.
  return {
    id: newRecordId("gauntlet-open", lane.taskId, at),
    type: "operator_gauntlet",
    action: "gauntlet_round_opened",
    state: "ROUND_OPEN",
    ...reviewMembers(lane, review),
    at: at.toISOString(),
  };
}

/**
 * Adversary, round and head come from the opened round, so a verdict on round 2 can't claim
 * another round or head. `lane` is passed separately and must be the lane of `opened`, which isn't
 * checked here.
 */
export function verdictRecord(
  lane: LaneTarget,
  opened: GauntletRoundOpened,
  judgment: Pick<GauntletVerdict, "verdict" | "findingsCount" | "priorState">,
  at = new Date(),
): Unchained<GauntletVerdict> {
  // Spreading `opened` doesn't carry over its id or chain place, because `reviewMembers` picks out
  // only four members. `priorState` stands after the spread so that the judgment's value wins over
  // the one from the opening.
  return {
    id: newRecordId("gauntlet-verdict", lane.taskId, at),
    type: "operator_gauntlet",
    action: "gauntlet_verdict",
    state: "VERDICT_RECORDED",
    ...reviewMembers(lane, { ...opened, priorState: judgment.priorState }),
    verdict: judgment.verdict,
    findingsCount: judgment.findingsCount,
    roundRecordId: opened.id,
    at: at.toISOString(),
  };
}

/**
 * The verdict's outcome and findings count aren't copied; a reader finds them through
 * `verdictRecordId`.
 */
export function operatorVerifiedRecord(
  lane: LaneTarget,
  verdict: GauntletVerdict,
  priorState: string,
  at = new Date(),
): Unchained<GauntletOperatorVerified> {
  return {
    id: newRecordId("gauntlet-verify", lane.taskId, at),
    type: "operator_gauntlet",
    action: "gauntlet_operator_verified",
    state: "OPERATOR_VERIFIED",
    ...reviewMembers(lane, { ...verdict, priorState }),
    verdictRecordId: verdict.id,
    at: at.toISOString(),
  };
}

function reviewMembers(
  { taskId, laneId, agent, packetPath }: LaneTarget,
  {
    adversary,
    round,
    reviewedHead,
    priorState,
  }: Pick<GauntletRecord, "adversary" | "round" | "reviewedHead" | "priorState">,
) {
  return {
    taskId,
    laneId,
    agent,
    packetPath,
    adversary,
    round,
    reviewedHead,
    actor: "operator",
    priorState,
  } as const;
}

/**
 * The dispatch id and the adversary must be those that currently arm the lane. `standDown` in
 * reviewArming.ts rejects the record if either differs, and then the arming of the whole board
 * counts as invalid.
 */
export function standDownRecord(
  { taskId, laneId, agent, packetPath }: LaneTarget,
  standDown: Pick<GauntletStandDown, "armedDispatchId" | "adversary" | "reason" | "priorState">,
  at = new Date(),
): Unchained<GauntletStandDown> {
  return {
    id: newRecordId("gauntlet-standdown", taskId, at),
    type: "operator_gauntlet_standdown",
    action: GAUNTLET_STAND_DOWN_ACTION,
    state: "STOOD_DOWN",
    taskId,
    laneId,
    agent,
    packetPath,
    armedDispatchId: standDown.armedDispatchId,
    adversary: standDown.adversary,
    reason: standDown.reason,
    actor: "operator",
    priorState: standDown.priorState,
    at: at.toISOString(),
  };
}

export function gauntletFromTrustedRecord(
  record: BoardEventRecord,
  chainPosition: number,
): GauntletRecord | undefined {
  const { type, actor, action, state, round, verdict, findingsCount } = record;
  const fields = reviewFields(record);
  const head = textFields(record, "reviewedHead");
  // `isCount` allows zero, which suits findings but not rounds, so rounds need the extra check:
  // round 1 passes, round 0 doesn't.
  if (
    type !== "operator_gauntlet" ||
    actor !== "operator" ||
    !fields ||
    !head ||
    !GAUNTLET_HEAD_RE.test(head.reviewedHead) ||
    !isCount(round) ||
    round < 1
  ) {
    return undefined;
  }
  // Only members that were checked are gathered here, so anything else in the raw record is
  // dropped. Each branch below adds what belongs to its own action.
  const review = {
    ...fields,
    ...head,
    type,
    actor,
    round,
    ...chainPlaceOf(record, chainPosition),
  } as const;
  // Action and state must agree: an opened round with the state "VERDICT_RECORDED" is rejected.
  if (action === "gauntlet_round_opened") {
    return state === "ROUND_OPEN" ? { ...review, action, state } : undefined;
  }
  if (action === "gauntlet_verdict") {
    const answered = textFields(record, "roundRecordId");
    return state === "VERDICT_RECORDED" &&
      (verdict === "SAFE" || verdict === "UNSAFE") &&
      isCount(findingsCount) &&
      answered &&
      !isBlank(answered.roundRecordId)
      ? { ...review, action, state, verdict, findingsCount, ...answered }
      : undefined;
  }
  if (action === "gauntlet_operator_verified") {
    const confirmed = textFields(record, "verdictRecordId");
    return state === "OPERATOR_VERIFIED" && confirmed && !isBlank(confirmed.verdictRecordId)
      ? { ...review, action, state, ...confirmed }
      : undefined;
  }
  // An unknown action is rejected, not ignored, so a new kind of review record needs its own
  // branch above.
  return undefined;
}

/**
 * Checks the record's form only. Whether the lane is armed by the named dispatch depends on
 * earlier records, which `evaluateGauntletArming` keeps track of.
 */
export function gauntletStandDownFromTrustedRecord(
  record: BoardEventRecord,
  chainPosition: number,
): GauntletStandDown | undefined {
  const { type, actor, action, state } = record;
  const fields = reviewFields(record);
  const discharge = textFields(record, "armedDispatchId", "reason");
  if (
    type !== "operator_gauntlet_standdown" ||
    action !== GAUNTLET_STAND_DOWN_ACTION ||
    state !== "STOOD_DOWN" ||
    actor !== "operator" ||
    !fields ||
    !discharge ||
    isBlank(discharge.armedDispatchId) ||
    !isOperatorText(discharge.reason)
  ) {
    return undefined;
  }
  const place = chainPlaceOf(record, chainPosition);
  return { ...fields, ...discharge, type, action, state, actor, ...place };
}

/** The lane under review and its adversary, which must be another agent. */
function reviewFields(record: BoardEventRecord) {
  const fields = textFields(
    record,
    "id",
    "taskId",
    "laneId",
    "agent",
    "packetPath",
    "adversary",
    "priorState",
    "at",
  );
  // `fields` is tested first because the other checks read its members. If one check fails, the
  // result is undefined, and both readers then reject the record.
  return fields &&
    !isBlank(fields.id) &&
    isLaneTarget(fields) &&
    isAgentId(fields.agent) &&
    isAgentId(fields.adversary) &&
    fields.adversary !== fields.agent &&
    isOneLine(fields.priorState) &&
    readsAsDate(fields.at)
    ? fields
    : undefined;
}

/**
 * Accepts 0 and 3, but not -1, 2.5, NaN or the text "3"; nothing is converted.
 */
function isCount(value: unknown): value is number {
  return typeof value === "number" && Number.isInteger(value) && value >= 0;
}
