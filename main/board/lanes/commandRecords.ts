/*
 * Builds lane command records and turns stored ones back into typed values. A builder copies the
 * lane's identity from the assignment it is given and checks nothing itself. The readers test
 * type, actor, action and state, recompute lane ids from task and agent, and give undefined on a
 * mismatch. Only members they name reach the result, so one added to a builder must be added to
 * its reader as well.
 */
import path from "node:path";
import type { BoardEventRecord } from "../../../common/board/boardRecord.js";
import {
  type AutoReground,
  LANE_COMMAND_REQUEST_ID_RE,
  type LaneAssignment,
  type LaneCommand,
  laneControlId,
  type ReassignCommand,
  type SteerCommand,
  safeAgentSlug,
} from "../../../common/board/lanes.js";
import { readsAsDate } from "../../platform/times.js";
import {
  chainPlaceOf,
  isBlank,
  isCanonicalTaskId,
  isOneLine,
  isOperatorText,
  newRecordId,
  textFields,
  type Unchained,
} from "./fields.js";

/**
 * How steers, reassignments and automatic regrounds are written and validated. Members stand in the
 * order in which they are written. A single invalid record blocks every lane of the board.
 */

export function steerRecord(
  assignment: LaneAssignment,
  command: { requestId: string; priorState: string; note: string },
  at = new Date(),
): Unchained<SteerCommand> {
  // `assignmentId` binds the steer to this one assignment, not to the lane in general. A single
  // `at` gives both the timestamp in the id and the member, so the two agree.
  const { taskId, laneId, agent, packetPath, assignmentId } = assignment;
  return {
    id: newRecordId("steer", taskId, at),
    type: "operator_lane_command",
    requestId: command.requestId,
    action: "operator_steer",
    state: "PENDING_NEXT_DISPATCH",
    taskId,
    laneId,
    agent,
    packetPath,
    actor: "operator",
    priorState: command.priorState,
    assignmentId,
    note: command.note,
    at: at.toISOString(),
  };
}

/**
 * The caller must make sure that `toAgent` is one clean line whose slug differs from the present
 * agent's, and that the reason is neither blank nor too long. Otherwise `reassignOf` rejects the
 * record once it is written.
 */
export function reassignRecord(
  assignment: LaneAssignment,
  command: { requestId: string; priorState: string; toAgent: string; reason: string },
  at = new Date(),
): Unchained<ReassignCommand> {
  const { taskId, laneId, agent, packetPath, assignmentId } = assignment;
  return {
    id: newRecordId("reassign", taskId, at),
    type: "operator_lane_command",
    requestId: command.requestId,
    action: "operator_reassign",
    state: "REASSIGNED",
    taskId,
    fromLaneId: laneId,
    toLaneId: laneControlId(taskId, command.toAgent),
    fromAgent: agent,
    toAgent: command.toAgent,
    packetPath,
    actor: "operator",
    priorState: command.priorState,
    previousAssignmentId: assignmentId,
    reason: command.reason,
    at: at.toISOString(),
  };
}

/**
 * There is no `requestId`, and type and actor differ from an operator's command, so
 * `laneCommandFromTrustedRecord` gives undefined for this record and
 * `autoRegroundFromTrustedRecord` reads it.
 */
export function autoRegroundRecord(
  assignment: LaneAssignment,
  reground: { priorState: string; regroundedDecisionId: string; note: string },
  at = new Date(),
): Unchained<AutoReground> {
  const { taskId, laneId, agent, packetPath, assignmentId } = assignment;
  return {
    id: newRecordId("auto-reground", taskId, at),
    type: "system_lane_command",
    action: "auto_reground",
    state: "PENDING_NEXT_DISPATCH",
    taskId,
    laneId,
    agent,
    packetPath,
    actor: "system",
    priorState: reground.priorState,
    assignmentId,
    regroundedDecisionId: reground.regroundedDecisionId,
    note: reground.note,
    at: at.toISOString(),
  };
}

export function laneCommandFromTrustedRecord(
  record: BoardEventRecord,
  chainPosition: number,
): LaneCommand | undefined {
  const { type, actor, requestId } = record;
  if (type !== "operator_lane_command" || actor !== "operator") return undefined;
  const fields = commandFields(record);
  // A record may lack `requestId`, but one that is present must be valid: with a `requestId` of
  // null the whole record is rejected, not read as if it had none.
  if (!fields || ("requestId" in record && !isRequestId(requestId))) return undefined;
  const command = {
    ...fields,
    ...(isRequestId(requestId) && { requestId }),
    type,
    actor,
    ...chainPlaceOf(record, chainPosition),
  } as const;
  // The two demand different actions, so at most one can match and their order doesn't matter.
  return steerOf(record, command) ?? reassignOf(record, command);
}

function isRequestId(value: unknown): value is string {
  return typeof value === "string" && LANE_COMMAND_REQUEST_ID_RE.test(value);
}

/**
 * What steers and reassignments have in common, derived from the steer by leaving out its own
 * members.
 */
type CommandPart = Omit<
  SteerCommand,
  "action" | "state" | "laneId" | "agent" | "assignmentId" | "note"
>;

function steerOf(record: BoardEventRecord, command: CommandPart): SteerCommand | undefined {
  const { action, state } = record;
  if (action !== "operator_steer" || state !== "PENDING_NEXT_DISPATCH") return undefined;
  const fields = attachedFields(record, command.taskId);
  return fields && { ...command, action, state, ...fields };
}

function reassignOf(record: BoardEventRecord, command: CommandPart): ReassignCommand | undefined {
  const { action, state } = record;
  if (action !== "operator_reassign" || state !== "REASSIGNED") return undefined;
  const fields = textFields(
    record,
    "fromLaneId",
    "toLaneId",
    "fromAgent",
    "toAgent",
    "previousAssignmentId",
    "reason",
  );
  // Both lane ids must follow from the task and the agents' names, so a changed name with an
  // unchanged id fails. Comparing slugs also rejects a move to the same agent in another spelling.
  if (
    !fields ||
    !isOneLine(fields.fromAgent) ||
    !isOneLine(fields.toAgent) ||
    safeAgentSlug(fields.fromAgent) === safeAgentSlug(fields.toAgent) ||
    fields.fromLaneId !== laneControlId(command.taskId, fields.fromAgent) ||
    fields.toLaneId !== laneControlId(command.taskId, fields.toAgent) ||
    isBlank(fields.previousAssignmentId) ||
    !isOperatorText(fields.reason)
  ) {
    return undefined;
  }
  return { ...command, action, state, ...fields };
}

export function autoRegroundFromTrustedRecord(
  record: BoardEventRecord,
  chainPosition: number,
): AutoReground | undefined {
  const { type, actor, action, state, regroundedDecisionId } = record;
  if (
    type !== "system_lane_command" ||
    actor !== "system" ||
    action !== "auto_reground" ||
    state !== "PENDING_NEXT_DISPATCH" ||
    typeof regroundedDecisionId !== "string" ||
    isBlank(regroundedDecisionId)
  ) {
    return undefined;
  }
  const fields = commandFields(record);
  // `attachedFields` needs a checked `taskId`, so it runs only if the shared members are valid. If
  // either part fails, `attached` is undefined and so is the result.
  const attached = fields && attachedFields(record, fields.taskId);
  return (
    attached && {
      ...fields,
      type,
      actor,
      action,
      state,
      regroundedDecisionId,
      ...attached,
      ...chainPlaceOf(record, chainPosition),
    }
  );
}

/** The members that every command has. */
function commandFields(record: BoardEventRecord) {
  // A `taskId` of `ab-1` fails here because its canonical form is `AB-1`. `path.isAbsolute` goes
  // by the platform, so a Windows path with a drive letter fails on Linux.
  const fields = textFields(record, "id", "taskId", "packetPath", "priorState", "at");
  return fields &&
    !isBlank(fields.id) &&
    isCanonicalTaskId(fields.taskId) &&
    path.isAbsolute(fields.packetPath) &&
    isOneLine(fields.priorState) &&
    readsAsDate(fields.at)
    ? fields
    : undefined;
}

/** The members that tie a note to one assignment of a lane. */
function attachedFields(record: BoardEventRecord, taskId: string) {
  // The lane id is worked out again from `taskId` and `agent`, so a note can't name one agent and
  // point at another's lane.
  const fields = textFields(record, "laneId", "agent", "assignmentId", "note");
  return fields &&
    isOneLine(fields.agent) &&
    fields.laneId === laneControlId(taskId, fields.agent) &&
    !isBlank(fields.assignmentId) &&
    isOperatorText(fields.note)
    ? fields
    : undefined;
}
