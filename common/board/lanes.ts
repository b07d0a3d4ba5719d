import { slugOf } from "./signalText.js";

/**
 * A lane is one agent working on one task. What holds, steers or moves it is read from the
 * board's validated record alone.
 */

/** The form in which agents are compared, and the agent's part of every lane id. */
export function safeAgentSlug(agent: string): string {
  return slugOf(agent, 48) || "agent";
}

/** For example `claude-code::TASK-0042`. */
export function laneControlId(taskId: string, agent: string): string {
  return `${safeAgentSlug(agent)}::${taskId.trim().toUpperCase()}`;
}

/** The agent's one file in `handoffs/`, which every dispatch to it rewrites. */
export function handoffFilenameForAgent(agent: string): string {
  return `FOR-${safeAgentSlug(agent).toUpperCase()}-NOW.md`;
}

/** The only autonomy level that a hold, a release or a repair may carry. */
export const FULL_HUMAN_HOLD_LEVEL = "FULL_HUMAN";

/** One request id names one logical operator command; a retry carries the same one. */
export const LANE_COMMAND_REQUEST_ID_RE = /^[A-Za-z0-9][A-Za-z0-9._:-]{7,127}$/;

/** Notes and reasons, in UTF-16 code units. */
export const OPERATOR_TEXT_MAX = 4000;
/** Why something was accepted or merged in spite of the gate. */
export const OVERRIDE_REASON_MAX = 500;

/** How the answer of a refused automatic reground begins. */
export const AUTO_REGROUND_REFUSED = "auto_reground refused: ";

/** Where a record stands on the validated chain. */
export interface ChainPlace {
  chainHash: string;
  /** Null for the first record. */
  chainPrev: string | null;
  /** Counted from one among the validated records. */
  chainPosition: number;
}

/** The task, the agent and the packet that a lane record names. */
export interface LaneTarget {
  laneId: string;
  taskId: string;
  agent: string;
  /** Absolute. */
  packetPath: string;
}

interface LaneControlBase extends LaneTarget, ChainPlace {
  id: string;
  type: "operator_lane_control";
  reason: string;
  level: typeof FULL_HUMAN_HOLD_LEVEL;
  at: string;
}

/** A hold in force. */
export interface HeldLane extends LaneControlBase {
  action: "operator_hold";
  state: "HELD";
}

export interface LaneRelease extends LaneControlBase {
  action: "operator_release";
  state: "RELEASED";
  /** The hold that it ends. */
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

/** Moves a task's assignment from one agent's lane to another's. */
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

/** A recorded decision that the system attached to a lane's assignment. */
export interface AutoReground extends LaneTarget, ChainPlace {
  id: string;
  type: "system_lane_command";
  action: "auto_reground";
  state: "PENDING_NEXT_DISPATCH";
  actor: "system";
  priorState: string;
  assignmentId: string;
  regroundedDecisionId: string;
  /** The decision's text, word for word. */
  note: string;
  at: string;
}

/** Who works on a lane now. */
export interface LaneAssignment extends LaneTarget {
  /** The record that opened this epoch: a dispatch or a reassignment. */
  assignmentId: string;
  assignedAt: string;
  /** Present once a reassignment brought the task to this lane. */
  reassignRecordId?: string;
  previousAgent?: string;
}

/** A lane that the task was moved away from, and where the task is now. */
export interface FormerAssignee {
  taskId: string;
  formerLaneId: string;
  formerAgent: string;
  assignedLaneId: string;
  assignedAgent: string;
  reassignRecordId: string;
  reason: string;
  chainPosition: number;
}

/** The lane whose next dispatch must carry something. */
export interface Delivery {
  deliveryLaneId: string;
  deliveryAgent: string;
}

/** Who holds each lane, and what its next dispatch must carry. All empty when not valid. */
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

/** What every lane gate reads. An unverifiable one holds nothing and lets nothing through. */
export interface LaneProjection extends LaneAuthorityLists {
  integrity: ProjectionIntegrity;
  /** Newest first. */
  heldLanes: readonly HeldLane[];
}

export interface AutoRegroundRequest {
  boardFolderPath: string;
  taskId: string;
  /** In any form whose slug names the lane. */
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
      /** An earlier reground of the same decision still waits; nothing was written. */
      alreadyPending: boolean;
      warning?: string;
    }
  | { ok: false; reason: string };

export type RefereeOutcome = "confirmed" | "no_contradiction" | "unavailable";

/** An independent referee's comparison of one return with the decisions it may contradict. */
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
