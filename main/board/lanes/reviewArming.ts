import type { BoardEventRecord } from "../../../common/board/boardRecord.js";
import {
  GAUNTLET_REVIEW_POLICY,
  GAUNTLET_REVIEW_POLICY_NONE,
  type GauntletArmedLane,
  type GauntletArmingProjection,
  type GauntletStandDown,
} from "../../../common/board/laneReviews.js";
import { laneControlId, safeAgentSlug } from "../../../common/board/lanes.js";
import { type AnchoredEventChainWalk, walkAnchoredEventChain } from "../../record/headRecords.js";
import { rememberedWithWalk } from "../../record/walkMemory.js";
import { laneCommandFromTrustedRecord } from "./commandRecords.js";
import { dispatchLaneAgentId } from "./dispatchRecord.js";
import { isAgentId, isBlank, isCanonicalTaskId, textFields } from "./fields.js";
import { gauntletStandDownFromTrustedRecord } from "./reviewRecords.js";

interface GauntletArmingEvaluation {
  /** False once a single record is invalid. Then any lane of the board may need a review. */
  valid: boolean;
  /** By lane id: lanes that ever recorded a review policy, or took one over in a reassignment. */
  lanes: Map<string, GauntletArmedLane>;
  standDowns: GauntletStandDown[];
}

/**
 * Works out which lanes need an adversarial review. A packet's request becomes binding when a
 * dispatch records it; after that only the operator's recorded stand-down ends it. The result is
 * shared, so don't change it.
 */
export const evaluateGauntletArming = rememberedWithWalk(
  (records: readonly BoardEventRecord[]): GauntletArmingEvaluation => {
    const evaluation: GauntletArmingEvaluation = { valid: true, lanes: new Map(), standDowns: [] };
    records.forEach((record, index) => {
      if (!applyRecord(record, index + 1, evaluation)) evaluation.valid = false;
    });
    return evaluation;
  },
);

function applyRecord(
  record: BoardEventRecord,
  chainPosition: number,
  evaluation: GauntletArmingEvaluation,
): boolean {
  switch (record.type) {
    case "dispatch":
      return applyDispatch(record, evaluation.lanes);
    case "operator_lane_command":
      return carryArmingAlong(record, chainPosition, evaluation.lanes);
    case "operator_gauntlet_standdown":
      return standDown(record, chainPosition, evaluation);
    default:
      return true;
  }
}

function applyDispatch(record: BoardEventRecord, lanes: Map<string, GauntletArmedLane>): boolean {
  const { reviewPolicy, adversary } = record;
  const states = "reviewPolicy" in record;
  const agent = dispatchLaneAgentId(record);
  const fields = textFields(record, "id", "taskId");
  if (agent === undefined || !fields || isBlank(fields.id) || !isCanonicalTaskId(fields.taskId)) {
    return !states;
  }
  const { id, taskId } = fields;
  const laneId = laneControlId(taskId, agent);
  const slug = safeAgentSlug(agent);
  const lane = lanes.get(laneId);

  // Older dispatches have no policy. On a lane that once had one, its absence would be a way to
  // avoid the review.
  if (!states) return !lane?.armed && !lane?.declaredEver;
  if (reviewPolicy === GAUNTLET_REVIEW_POLICY) {
    if (typeof adversary !== "string" || !isAgentId(adversary) || adversary === slug) return false;
    lanes.set(laneId, {
      taskId,
      laneId,
      agent: slug,
      armed: true,
      armedDispatchId: id,
      adversary,
      declaredEver: true,
    });
    return true;
  }
  if (reviewPolicy !== GAUNTLET_REVIEW_POLICY_NONE || lane?.armed) return false;
  lanes.set(laneId, { ...lane, taskId, laneId, agent: slug, armed: false, declaredEver: true });
  return true;
}

/**
 * The need for a review moves along when the task is reassigned. Otherwise a reassignment would be
 * a way around it.
 */
function carryArmingAlong(
  record: BoardEventRecord,
  chainPosition: number,
  lanes: Map<string, GauntletArmedLane>,
): boolean {
  const command = laneCommandFromTrustedRecord(record, chainPosition);
  if (command?.action !== "operator_reassign") return true;
  const { taskId, fromLaneId, toLaneId, toAgent } = command;
  const moved = lanes.get(fromLaneId);
  if (!moved) return true;
  if (lanes.get(toLaneId)?.armed) return false;
  lanes.delete(fromLaneId);
  lanes.set(toLaneId, { ...moved, taskId, laneId: toLaneId, agent: safeAgentSlug(toAgent) });
  return true;
}

/** Ends only the review requirement that the record names. */
function standDown(
  record: BoardEventRecord,
  chainPosition: number,
  { lanes, standDowns }: GauntletArmingEvaluation,
): boolean {
  const accepted = gauntletStandDownFromTrustedRecord(record, chainPosition);
  const lane = accepted && lanes.get(accepted.laneId);
  if (
    !accepted ||
    !lane?.armed ||
    lane.armedDispatchId !== accepted.armedDispatchId ||
    lane.adversary !== accepted.adversary ||
    standDowns.some(({ id }) => id === accepted.id)
  ) {
    return false;
  }
  standDowns.push(accepted);
  const { taskId, laneId, agent } = lane;
  lanes.set(laneId, {
    taskId,
    laneId,
    agent,
    armed: false,
    declaredEver: true,
    standDownRecordId: accepted.id,
  });
  return true;
}

/** Never rejects. A caller without the append lock gives `walkWithSecondLook`. */
export async function gauntletArmingFromEventPath(
  eventPath: string,
  walk = walkAnchoredEventChain,
): Promise<GauntletArmingProjection> {
  try {
    return gauntletArmingFromWalk(await walk(eventPath));
  } catch {
    return unverifiable();
  }
}

export function gauntletArmingFromWalk(walk: AnchoredEventChainWalk): GauntletArmingProjection {
  if (!walk.anchorValid) return unverifiable();
  const { valid, lanes } = evaluateGauntletArming(walk.chained);
  return valid ? { integrity: "verified", lanes } : unverifiable();
}

function unverifiable(): GauntletArmingProjection {
  return { integrity: "unverifiable", lanes: new Map() };
}
