import type { BoardEventRecord } from "../../../common/board/boardRecord.js";
import {
  FULL_HUMAN_HOLD_LEVEL,
  type HeldLane,
  type LaneProjection,
  type LaneTarget,
  laneControlId,
  safeAgentSlug,
} from "../../../common/board/lanes.js";
import { byCollation } from "../../../common/lib/signalText.js";
import { readsAsDate } from "../../platform/times.js";
import { chainCanonicalJson } from "../../record/chainCanonicalJson.js";
import { rememberedWithWalk } from "../../record/walkMemory.js";
import { laneCommandFromTrustedRecord } from "./commandRecords.js";
import { chainPlaceOf, isBlank, isOperatorText, textFields } from "./fields.js";
import {
  expectedRepairHolds,
  laneControlCandidateFromRaw,
  laneControlFromTrustedRecord,
  type RepairGround,
} from "./holdRecords.js";
import { evaluateLaneCommands } from "./laneAuthority.js";
import {
  formerAssigneeRefusal,
  heldVerbRefusal,
  laneControlUnverifiableRefusal,
} from "./refusals.js";

/** The lanes that are held, as far as the record can tell. */
interface LaneControlEvaluation extends RepairGround {
  /** False when it isn't known which lanes are held. Then every lane is blocked. */
  valid: boolean;
  active: Map<string, HeldLane>;
  implicated: Map<string, LaneTarget>;
}

/** `records` are the validated records, oldest first. The result is shared, so don't change it. */
export const evaluateLaneControls = rememberedWithWalk(
  (records: readonly BoardEventRecord[]): LaneControlEvaluation => {
    const evaluation: LaneControlEvaluation = {
      valid: true,
      active: new Map(),
      implicated: new Map(),
      invalidRecordCount: 0,
      unidentifiedRecordCount: 0,
    };
    records.forEach((record, index) => {
      const fits = applyRecord(record, index + 1, records[index - 1], evaluation);
      if (!fits) markLaneControlInvalid(evaluation, record);
    });
    evaluation.valid &&= evaluateLaneCommands(records).valid;
    return evaluation;
  },
);

function applyRecord(
  record: BoardEventRecord,
  chainPosition: number,
  previous: BoardEventRecord | undefined,
  evaluation: LaneControlEvaluation,
): boolean {
  switch (record.type) {
    case "operator_lane_control":
      return applyLaneControl(record, chainPosition, evaluation);
    case "operator_lane_control_repair":
      return applyLaneControlRepair(record, chainPosition, previous, evaluation);
    case "operator_lane_command":
      return carryHoldAlong(record, chainPosition, evaluation);
    default:
      return true;
  }
}

/** A release ends only the hold that it names, so that an old release can't end a newer hold. */
function applyLaneControl(
  record: BoardEventRecord,
  chainPosition: number,
  { valid, active }: LaneControlEvaluation,
): boolean {
  const control = valid && laneControlFromTrustedRecord(record, chainPosition);
  if (!control) return false;
  const hold = active.get(control.laneId);
  if (control.action === "operator_hold") {
    if (hold) return false;
    active.set(control.laneId, control);
    return true;
  }
  return hold?.id === control.holdRecordId && active.delete(control.laneId);
}

/**
 * A hold moves along when the task is reassigned. Otherwise a reassignment would be a way around
 * it.
 */
function carryHoldAlong(
  record: BoardEventRecord,
  chainPosition: number,
  { active }: LaneControlEvaluation,
): boolean {
  const command = laneCommandFromTrustedRecord(record, chainPosition);
  if (command?.action !== "operator_reassign") return true;
  const { fromLaneId, toLaneId, toAgent, packetPath } = command;
  if (active.has(toLaneId)) return false;
  const hold = active.get(fromLaneId);
  if (hold) {
    active.delete(fromLaneId);
    active.set(toLaneId, { ...hold, laneId: toLaneId, agent: toAgent, packetPath });
  }
  return true;
}

function markLaneControlInvalid(evaluation: LaneControlEvaluation, record: BoardEventRecord): void {
  evaluation.valid = false;
  evaluation.invalidRecordCount += 1;
  const candidate = laneControlCandidateFromRaw(record);
  if (candidate) evaluation.implicated.set(candidate.laneId, candidate);
  else evaluation.unidentifiedRecordCount += 1;
}

/**
 * Applies a repair that agrees with what is known at this point, and holds every lane that it
 * names. The repair must directly follow the record that it refers to, or it could miss something
 * in between.
 */
function applyLaneControlRepair(
  record: BoardEventRecord,
  chainPosition: number,
  previous: BoardEventRecord | undefined,
  evaluation: LaneControlEvaluation,
): boolean {
  const target = laneControlCandidateFromRaw(record);
  const fields = textFields(record, "id", "reason", "at");
  if (
    evaluation.valid ||
    evaluation.unidentifiedRecordCount > 0 ||
    record.action !== "operator_repair_lane_control" ||
    record.state !== "REPAIRED_FAIL_CLOSED" ||
    record.strategy !== "hold_all_implicated_lanes" ||
    record.level !== FULL_HUMAN_HOLD_LEVEL ||
    !fields ||
    isBlank(fields.id) ||
    !isOperatorText(fields.reason) ||
    !readsAsDate(fields.at) ||
    !previous ||
    record.repairedThroughChainHash !== previous.chainHash ||
    record.repairedThroughChainPosition !== chainPosition - 1 ||
    record.invalidRecordCount !== evaluation.invalidRecordCount ||
    record.unidentifiedRecordCount !== evaluation.unidentifiedRecordCount ||
    !target
  ) {
    return false;
  }
  const holds = expectedRepairHolds(fields.id, evaluation, target);
  const expected = holds.map((hold) => ({ ...hold }));
  if (chainCanonicalJson(record.recoveredHolds) !== chainCanonicalJson(expected)) return false;
  evaluation.active = new Map(
    holds.map(({ holdRecordId, ...lane }) => [
      lane.laneId,
      {
        ...lane,
        id: holdRecordId,
        type: "operator_lane_control",
        action: "operator_hold",
        state: "HELD",
        reason: fields.reason,
        level: FULL_HUMAN_HOLD_LEVEL,
        at: fields.at,
        ...chainPlaceOf(record, chainPosition),
      },
    ]),
  );
  evaluation.valid = true;
  evaluation.implicated = new Map();
  evaluation.invalidRecordCount = 0;
  evaluation.unidentifiedRecordCount = 0;
  return true;
}

export function laneControlSchemaValid(records: readonly BoardEventRecord[]): boolean {
  return evaluateLaneControls(records).valid;
}

/** Newest first; empty when the evaluation isn't valid. */
export function deriveHeldLanes(records: readonly BoardEventRecord[]): HeldLane[] {
  const { valid, active } = evaluateLaneControls(records);
  if (!valid) return [];
  return [...active.values()].sort(
    (a, b) => b.chainPosition - a.chainPosition || byCollation(a.laneId, b.laneId),
  );
}

/** Without an agent, any held lane of the task is returned. */
export function findHeldLane(
  heldLanes: readonly HeldLane[],
  taskId: string,
  agent?: string,
): HeldLane | undefined {
  const task = taskId.toUpperCase();
  const slug = agent ? safeAgentSlug(agent) : undefined;
  return heldLanes.find(
    (held) =>
      held.taskId.toUpperCase() === task &&
      (slug === undefined || safeAgentSlug(held.agent) === slug),
  );
}

/**
 * Refuses a lane that is held, that was given to another agent, or whose state isn't known. Without
 * an agent, a hold on any lane of the task counts.
 */
export function assertLaneFree(
  verb: string,
  lanes: LaneProjection,
  taskId: string,
  agent?: string,
): void {
  if (lanes.integrity !== "verified") throw laneControlUnverifiableRefusal(verb);
  const laneId = agent && laneControlId(taskId, agent);
  const former = lanes.formerAssignees.find(({ formerLaneId }) => formerLaneId === laneId);
  if (former) throw formerAssigneeRefusal(verb, former);
  const hold = findHeldLane(lanes.heldLanes, taskId, agent);
  if (hold) throw heldVerbRefusal(verb, hold);
}
