import type { BoardEventRecord } from "../../../common/board/boardRecord.js";
import type {
  AutoReground,
  Delivery,
  FormerAssignee,
  LaneAssignment,
  LaneAuthority,
  LaneCommand,
  LaneTarget,
  ReassignCommand,
  SteerCommand,
} from "../../../common/board/lanes.js";
import { membersOf } from "../../../common/lib/json.js";
import type { NewBoardEvent } from "../../record/appendEvent.js";
import { rememberedWithWalk } from "../../record/walkMemory.js";
import { autoRegroundFromTrustedRecord, laneCommandFromTrustedRecord } from "./commandRecords.js";
import { dispatchFromTrustedRecord, type ProjectedDispatch } from "./dispatchRecord.js";
import { textFields } from "./fields.js";

/** An assignment with what the evaluation needs to remember. */
interface TrackedAssignment extends LaneAssignment {
  /** Every lane that the assignment passed through, including the current one. */
  lineageLaneIds: string[];
  pendingSteering: SteerCommand[];
  pendingRegrounds: AutoReground[];
}

export interface LaneCommandEvaluation {
  /**
   * False once a single record is invalid. Then no assignment can be trusted, and no later record
   * repairs that.
   */
  valid: boolean;
  commands: LaneCommand[];
  /** By lane id. */
  assignments: Map<string, TrackedAssignment>;
  /** By lane id. */
  former: Map<string, FormerAssignee>;
  /** By dispatch id. */
  dispatches: Map<string, ProjectedDispatch>;
  /** Each lane's newest copy, by lane id. */
  copies: Map<string, Pick<FormerAssignee, "branch" | "workspace">>;
}

/**
 * Works out who has each lane, and what its next dispatch must carry. `records` are the validated
 * records, oldest first. The result is shared, so don't change it.
 */
export const evaluateLaneCommands = rememberedWithWalk(
  (records: readonly BoardEventRecord[]): LaneCommandEvaluation => {
    const evaluation: LaneCommandEvaluation = {
      valid: true,
      commands: [],
      assignments: new Map(),
      former: new Map(),
      dispatches: new Map(),
      copies: new Map(),
    };
    const requestIds = new Set<string>();
    const hasCommands = records.some(
      ({ type }) => type === "operator_lane_command" || type === "system_lane_command",
    );
    records.forEach((record, index) => {
      if (!applyRecord(record, index + 1, evaluation, requestIds, hasCommands)) {
        evaluation.valid = false;
      }
    });
    return evaluation;
  },
);

/**
 * Whether lanes stay valid if this command is recorded. An invalid dispatch of an older version
 * does no harm until the board's first command, which would then block every lane for good.
 */
export function laneCommandFits(
  records: readonly BoardEventRecord[],
  command: NewBoardEvent,
): boolean {
  const chained = { ...command, chainPrev: records.at(-1)?.chainHash ?? null, chainHash: "new" };
  return evaluateLaneCommands([...records, chained]).valid;
}

function applyRecord(
  record: BoardEventRecord,
  chainPosition: number,
  evaluation: LaneCommandEvaluation,
  requestIds: Set<string>,
  hasCommands: boolean,
): boolean {
  switch (record.type) {
    case "dispatch": {
      const dispatch = dispatchFromTrustedRecord(record, chainPosition);
      return dispatch ? openAssignment(record, dispatch, evaluation) : !hasCommands;
    }
    case "system_lane_command": {
      const reground = evaluation.valid && autoRegroundFromTrustedRecord(record, chainPosition);
      if (!reground) return false;
      const assignment = currentAssignment(evaluation, reground);
      assignment?.pendingRegrounds.push(reground);
      return assignment !== undefined;
    }
    case "operator_lane_command": {
      const command = evaluation.valid && laneCommandFromTrustedRecord(record, chainPosition);
      if (!command) return false;
      if (command.requestId !== undefined) {
        if (requestIds.has(command.requestId)) return false;
        requestIds.add(command.requestId);
      }
      evaluation.commands.push(command);
      if (command.action === "operator_reassign") return moveAssignment(command, evaluation);
      const assignment = currentAssignment(evaluation, command);
      assignment?.pendingSteering.push(command);
      return assignment !== undefined;
    }
    default:
      return true;
  }
}

/** The assignment that a command names, if it is still the current one of its lane. */
function currentAssignment(
  { assignments }: LaneCommandEvaluation,
  { laneId, assignmentId, packetPath }: SteerCommand | AutoReground,
): TrackedAssignment | undefined {
  const assignment = assignments.get(laneId);
  return assignment?.assignmentId === assignmentId && assignment.packetPath === packetPath
    ? assignment
    : undefined;
}

function openAssignment(
  record: BoardEventRecord,
  dispatch: ProjectedDispatch,
  { assignments, former, dispatches, copies }: LaneCommandEvaluation,
): boolean {
  const { id, at, laneId, taskId, agent, packetPath, chainPosition } = dispatch;
  dispatches.set(id, dispatch);
  const pin = textFields(membersOf(record.pin), "sandboxBranch", "sandboxWorkspace");
  if (pin) copies.set(laneId, { branch: pin.sandboxBranch, workspace: pin.sandboxWorkspace });
  const previous = assignments.get(laneId);
  if (!previous && former.has(laneId)) return false;
  if (
    !sameStringList(record.steeringRecordIds, idsOf(previous?.pendingSteering)) ||
    !sameStringList(record.regroundRecordIds, idsOf(previous?.pendingRegrounds))
  ) {
    return false;
  }
  assignments.set(laneId, {
    taskId,
    laneId,
    agent,
    packetPath,
    assignmentId: id,
    assignedAt: at,
    chainPosition,
    ...(previous?.reassignRecordId !== undefined && {
      reassignRecordId: previous.reassignRecordId,
      previousAgent: previous.previousAgent,
    }),
    lineageLaneIds: previous?.lineageLaneIds ?? [laneId],
    pendingSteering: [],
    pendingRegrounds: [],
  });
  return true;
}

function moveAssignment(
  command: ReassignCommand,
  { assignments, former, copies }: LaneCommandEvaluation,
): boolean {
  const { id, fromLaneId, toLaneId, fromAgent, toAgent, taskId, packetPath } = command;
  const moved = assignments.get(fromLaneId);
  if (
    moved?.assignmentId !== command.previousAssignmentId ||
    moved.packetPath !== packetPath ||
    assignments.has(toLaneId)
  ) {
    return false;
  }
  const lineageLaneIds = [...new Set([...moved.lineageLaneIds, fromLaneId, toLaneId])];
  assignments.delete(fromLaneId);
  assignments.set(toLaneId, {
    taskId,
    laneId: toLaneId,
    agent: toAgent,
    packetPath,
    assignmentId: id,
    assignedAt: command.at,
    chainPosition: command.chainPosition,
    reassignRecordId: id,
    previousAgent: fromAgent,
    lineageLaneIds,
    pendingSteering: moved.pendingSteering,
    pendingRegrounds: moved.pendingRegrounds,
  });
  former.delete(toLaneId);
  for (const laneId of lineageLaneIds) {
    if (laneId === toLaneId) continue;
    const formerAgent = laneId === fromLaneId ? fromAgent : former.get(laneId)?.formerAgent;
    if (formerAgent === undefined) continue;
    former.set(laneId, {
      taskId,
      formerLaneId: laneId,
      formerAgent,
      ...copies.get(laneId),
      assignedLaneId: toLaneId,
      assignedAgent: toAgent,
      reassignRecordId: id,
      reason: command.reason,
      chainPosition: command.chainPosition,
    });
  }
  return true;
}

function idsOf(records: { id: string }[] = []): string[] {
  return records.map(({ id }) => id);
}

/** Whether the value is exactly this list. An absent value counts as an empty list. */
function sameStringList(actual: unknown, expected: string[]): boolean {
  if (actual === undefined) return expected.length === 0;
  return (
    Array.isArray(actual) &&
    actual.length === expected.length &&
    expected.every((text, index) => actual[index] === text)
  );
}

/** What the page gets of `evaluateLaneCommands`. All lists are empty once a record is invalid. */
export function deriveLaneAuthority(records: readonly BoardEventRecord[]): LaneAuthority {
  const { valid, commands, assignments, former } = evaluateLaneCommands(records);
  const lists = valid ? [...assignments.values()] : [];
  return {
    valid,
    commands: valid ? commands : [],
    assignments: lists.map(
      ({ lineageLaneIds, pendingSteering, pendingRegrounds, ...assignment }) => assignment,
    ),
    pendingSteering: lists.flatMap((lane) => delivered(lane, lane.pendingSteering)),
    pendingRegrounds: lists.flatMap((lane) => delivered(lane, lane.pendingRegrounds)),
    formerAssignees: valid ? [...former.values()] : [],
  };
}

function delivered<Note>(lane: LaneTarget, notes: Note[]): (Note & Delivery)[] {
  return notes.map((note) => ({
    ...note,
    deliveryLaneId: lane.laneId,
    deliveryAgent: lane.agent,
  }));
}
