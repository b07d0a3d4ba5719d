import path from "node:path";
import type { BoardEventRecord } from "../../../common/board/boardRecord.js";
import {
  FULL_HUMAN_HOLD_LEVEL,
  type HeldLane,
  type LaneRelease,
  type LaneTarget,
  laneControlId,
} from "../../../common/board/lanes.js";
import { singleLine } from "../../../common/lib/signalText.js";
import { sha256 } from "../../platform/sha256.js";
import { readsAsDate } from "../../platform/times.js";
import {
  canonicalTaskId,
  chainPlaceOf,
  isBlank,
  isLaneTarget,
  newRecordId,
  textFields,
  type Unchained,
} from "./fields.js";

/**
 * How holds, releases and repairs are written and validated. Members stand in the order in which
 * they are written. A single invalid record blocks every lane of the board.
 */

export function holdRecord(
  { laneId, taskId, agent, packetPath }: LaneTarget,
  reason: string,
  at = new Date(),
): Unchained<HeldLane> {
  return {
    id: newRecordId("hold", taskId, at),
    type: "operator_lane_control",
    taskId,
    laneId,
    packetPath,
    agent,
    action: "operator_hold",
    state: "HELD",
    reason,
    level: FULL_HUMAN_HOLD_LEVEL,
    at: at.toISOString(),
  };
}

export function releaseRecord(
  { laneId, taskId, agent, packetPath }: LaneTarget,
  hold: HeldLane,
  reason: string,
  at = new Date(),
): Unchained<LaneRelease> {
  return {
    id: newRecordId("release", taskId, at),
    type: "operator_lane_control",
    taskId,
    laneId,
    packetPath,
    agent,
    action: "operator_release",
    state: "RELEASED",
    reason,
    level: hold.level,
    holdRecordId: hold.id,
    at: at.toISOString(),
  };
}

/** A lane that a repair puts on hold. Members stand in the order in which they are written. */
interface RecoveredHold extends LaneTarget {
  holdRecordId: string;
}

interface LaneControlRepair extends LaneTarget {
  id: string;
  type: "operator_lane_control_repair";
  action: "operator_repair_lane_control";
  state: "REPAIRED_FAIL_CLOSED";
  strategy: "hold_all_implicated_lanes";
  reason: string;
  level: typeof FULL_HUMAN_HOLD_LEVEL;
  /** The last record before the repair. It marks how far back the repair applies. */
  repairedThroughChainHash: string;
  repairedThroughChainPosition: number;
  invalidRecordCount: number;
  unidentifiedRecordCount: number;
  recoveredHolds: RecoveredHold[];
  at: string;
}

/**
 * Builds a repair for the whole validated record. Call it under the lock with which it will be
 * appended.
 */
export function repairRecord(
  target: LaneTarget,
  reason: string,
  records: readonly BoardEventRecord[],
  evaluation: RepairGround,
  at = new Date(),
): LaneControlRepair {
  const id = newRecordId("lane-repair", target.taskId, at);
  return {
    id,
    type: "operator_lane_control_repair",
    action: "operator_repair_lane_control",
    state: "REPAIRED_FAIL_CLOSED",
    strategy: "hold_all_implicated_lanes",
    taskId: target.taskId,
    laneId: target.laneId,
    agent: target.agent,
    packetPath: target.packetPath,
    reason,
    level: FULL_HUMAN_HOLD_LEVEL,
    repairedThroughChainHash: records.at(-1)?.chainHash ?? "",
    repairedThroughChainPosition: records.length,
    invalidRecordCount: evaluation.invalidRecordCount,
    unidentifiedRecordCount: evaluation.unidentifiedRecordCount,
    recoveredHolds: expectedRepairHolds(id, evaluation, target),
    at: at.toISOString(),
  };
}

/** What a repair is based on. The lanes are sorted by lane id. */
export interface RepairGround {
  /** The hold in force on each lane. */
  active: ReadonlyMap<string, HeldLane>;
  /** Lanes that are named by invalid records since the holds were last valid. */
  implicated: ReadonlyMap<string, LaneTarget>;
  invalidRecordCount: number;
  /** How many of these records name no exact lane. */
  unidentifiedRecordCount: number;
}

/**
 * Every lane that may have been held, including the one that the operator names. Writer and reader
 * of a repair must get the same list.
 */
export function expectedRepairHolds(
  repairId: string,
  { active, implicated }: Pick<RepairGround, "active" | "implicated">,
  target: LaneTarget,
): RecoveredHold[] {
  const lanes = new Map<string, LaneTarget>();
  for (const lane of [...active.values(), ...implicated.values(), target]) {
    lanes.set(lane.laneId, lane);
  }
  return [...lanes.values()]
    .sort((a, b) => (a.laneId < b.laneId ? -1 : 1))
    .map(({ laneId, taskId, agent, packetPath }) => ({
      holdRecordId: repairedHoldId(repairId, laneId),
      laneId,
      taskId,
      agent,
      packetPath,
    }));
}

function repairedHoldId(repairId: string, laneId: string): string {
  return `${repairId}::${sha256(laneId).slice(0, 16)}`;
}

export function laneControlFromTrustedRecord(
  record: BoardEventRecord,
  chainPosition: number,
): HeldLane | LaneRelease | undefined {
  const { action, state, holdRecordId } = record;
  if (record.type !== "operator_lane_control" || record.level !== FULL_HUMAN_HOLD_LEVEL) {
    return undefined;
  }
  const fields = textFields(
    record,
    "id",
    "taskId",
    "laneId",
    "packetPath",
    "agent",
    "reason",
    "at",
  );
  if (
    !fields ||
    fields.laneId !== laneControlId(fields.taskId, fields.agent) ||
    isBlank(fields.id) ||
    fields.taskId !== canonicalTaskId(fields.taskId) ||
    fields.agent !== singleLine(fields.agent) ||
    isBlank(fields.reason) ||
    !path.isAbsolute(fields.packetPath) ||
    !readsAsDate(fields.at)
  ) {
    return undefined;
  }
  const control = {
    ...fields,
    type: record.type,
    level: FULL_HUMAN_HOLD_LEVEL,
    ...chainPlaceOf(record, chainPosition),
  } as const;
  if (action === "operator_hold" && state === "HELD") return { ...control, action, state };
  if (
    action === "operator_release" &&
    state === "RELEASED" &&
    typeof holdRecordId === "string" &&
    !isBlank(holdRecordId)
  ) {
    return { ...control, action, state, holdRecordId };
  }
  return undefined;
}

/** The exact lane that a record names, even if the record is invalid otherwise. */
export function laneControlCandidateFromRaw(record: BoardEventRecord): LaneTarget | undefined {
  const fields = textFields(record, "laneId", "taskId", "agent", "packetPath");
  return fields && isLaneTarget(fields) ? fields : undefined;
}
