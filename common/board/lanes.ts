import { slugOfText } from "../lib/signalText.js";

/**
 * A lane is one agent's work on one task. Holds, steers and reassignments are read from the board's
 * validated record only.
 */

/** The agent's name as a slug. Agents are compared in this form, and lane ids contain it. */
export function safeAgentSlug(agent: string): string {
  return slugOfText(agent, 48) || "agent";
}

/** The id of a lane, for example `claude-code::TASK-0042`. */
export function laneControlId(taskId: string, agent: string): string {
  return `${safeAgentSlug(agent)}::${taskId.trim().toUpperCase()}`;
}

/** The agent's single hand-off file in `handoffs/`, which every dispatch to it rewrites. */
export function handoffFilenameForAgent(agent: string): string {
  return `FOR-${safeAgentSlug(agent).toUpperCase()}-NOW.md`;
}

/** The only autonomy level that a hold, a release or a repair can carry. */
export const FULL_HUMAN_HOLD_LEVEL = "FULL_HUMAN";

/**
 * Identifies one command of the operator. A retry carries the same id, so that it isn't applied
 * twice.
 */
export const LANE_COMMAND_REQUEST_ID_RE = /^[A-Za-z0-9][A-Za-z0-9._:-]{7,127}$/;

/** The limit for notes and reasons, in UTF-16 code units. */
export const OPERATOR_TEXT_MAX = 4000;
/** The limit for the reason to accept or merge work that the gate refused. */
export const OVERRIDE_REASON_MAX = 500;

/** The prefix of the answer to a refused automatic reground. */
export const AUTO_REGROUND_REFUSED = "auto_reground refused: ";

/** Where a record stands on the validated chain. */
export interface ChainPlace {
  chainHash: string;
  /** Null for the first record. */
  chainPrev: string | null;
  /** Counted from one among the validated records. */
  chainPosition: number;
}

/** The task, agent and packet that a lane record names. */
export interface LaneTarget {
  laneId: string;
  taskId: string;
  agent: string;
  /** An absolute path. */
  packetPath: string;
}

interface LaneControlBase extends LaneTarget, ChainPlace {
  id: string;
  type: "operator_lane_control";
  reason: string;
  level: typeof FULL_HUMAN_HOLD_LEVEL;
  at: string;
}

/** A hold that is in force. */
export interface HeldLane extends LaneControlBase {
  action: "operator_hold";
  state: "HELD";
}

export interface LaneRelease extends LaneControlBase {
  action: "operator_release";
  state: "RELEASED";
  /** The hold that this record ends. */
  holdRecordId: string;
}

interface LaneCommandBase extends ChainPlace {
  id: string;
  type: "operator_lane_command";
  requestId?: string;
  taskId: string;
  packetPath: string;
  actor: "operator";
  /** The packet's State when the command was recorded. */
  priorState: string;
  at: string;
}

/** An instruction that the lane's next dispatch must carry. */
export interface SteerCommand extends LaneCommandBase {
  action: "operator_steer";
  state: "PENDING_NEXT_DISPATCH";
  laneId: string;
  agent: string;
  assignmentId: string;
  note: string;
}

/** Gives a task to another agent, and so to another lane. */
export interface ReassignCommand extends LaneCommandBase {
  action: "operator_reassign";
  state: "REASSIGNED";
  fromLaneId: string;
  toLaneId: string;
  fromAgent: string;
  toAgent: string;
  previousAssignmentId: string;
  reason: string;
}

export type LaneCommand = SteerCommand | ReassignCommand;

/** A recorded decision that the system sends to a lane's agent again. */
export interface AutoReground extends LaneTarget, ChainPlace {
  id: string;
  type: "system_lane_command";
  action: "auto_reground";
  state: "PENDING_NEXT_DISPATCH";
  actor: "system";
  priorState: string;
  assignmentId: string;
  regroundedDecisionId: string;
  /** The text of the decision, word for word. */
  note: string;
  at: string;
}

/** The agent that works on a lane now. */
export interface LaneAssignment extends LaneTarget {
  /** The dispatch or reassignment that began this assignment. */
  assignmentId: string;
  assignedAt: string;
  /** The place of that record. */
  chainPosition: number;
  /** Somebody else has recorded it. */
  isOthers?: true;
  /** Present when a reassignment gave the task to this lane. */
  reassignRecordId?: string;
  previousAgent?: string;
}

/** A lane that lost its task to another agent, and the lane that has the task now. */
export interface FormerAssignee {
  taskId: string;
  formerLaneId: string;
  formerAgent: string;
  /** Where its work stays. Both are missing if it never had a copy. */
  branch?: string | undefined;
  workspace?: string | undefined;
  assignedLaneId: string;
  assignedAgent: string;
  reassignRecordId: string;
  reason: string;
  chainPosition: number;
  /** Somebody else has given the task to that one. */
  isOthers?: true;
}

/** The lane whose next dispatch must carry an instruction. */
export interface Delivery {
  deliveryLaneId: string;
  deliveryAgent: string;
}

/**
 * Who works on each lane, and what its next dispatch must carry. All lists are empty when the
 * record isn't valid.
 */
interface LaneAuthorityLists {
  commands: readonly LaneCommand[];
  assignments: readonly LaneAssignment[];
  pendingSteering: readonly (SteerCommand & Delivery)[];
  pendingRegrounds: readonly (AutoReground & Delivery)[];
  formerAssignees: readonly FormerAssignee[];
}

export interface LaneAuthority extends LaneAuthorityLists {
  valid: boolean;
}

export type ProjectionIntegrity = "verified" | "unverifiable";

/**
 * The state on which every lane check is based. If it can't be verified, no lane counts as held,
 * but no action is allowed either.
 */
export interface LaneProjection extends LaneAuthorityLists {
  integrity: ProjectionIntegrity;
  /** Newest first. */
  heldLanes: readonly HeldLane[];
}

export interface AutoRegroundRequest {
  boardFolderPath: string;
  taskId: string;
  /** Any spelling whose slug matches the lane. */
  agentId: string;
  regroundedDecisionId: string;
  note: string;
}

export type AutoRegroundResult =
  | {
      ok: true;
      recordId: string;
      laneId: string;
      chainHash: string;
      chainPosition: number;
      /** An earlier reground for the same decision is still waiting, so nothing was written. */
      alreadyPending: boolean;
      warning?: string;
    }
  | { ok: false; reason: string };

export type RefereeOutcome = "confirmed" | "no_contradiction" | "unavailable";

/** An independent referee's comparison of one return with the decisions that it may contradict. */
export interface AutoReferee extends ChainPlace {
  id: string;
  type: "system_evidence";
  action: "auto_referee";
  taskId: string;
  laneId: string;
  agent: string;
  actor: "system";
  signalId: string;
  decisionIds: string[];
  outcome: RefereeOutcome;
  contradictionCount: number;
  /** Absent if the referee could read everything. Otherwise that many secrets were left out. */
  passagesRemoved?: number;
  refereeVendor: string | null;
  summary: string;
  at: string;
}

export interface AutoRefereeRecordRequest {
  boardFolderPath: string;
  taskId: string;
  agentId: string;
  signalId: string;
  decisionIds: string[];
  outcome: string;
  contradictionCount: number;
  passagesRemoved?: number;
  refereeVendor: string | null;
  summary: string;
}

export type AutoRefereeRecordResult =
  | {
      ok: true;
      recordId: string;
      chainHash: string;
      chainPosition: number;
      alreadyRecorded: false;
      warning?: string;
    }
  | { ok: true; recordId: string; chainHash?: string; alreadyRecorded: true }
  | { ok: false; reason: string };
