import type { HeldLane, ProjectionIntegrity } from "../../../common/board/lanes.js";
import type { StateRead } from "../../../common/board/packet/states.js";
import type { PacketRecord } from "../../board/packetRecord.js";
import type { ObservedRun, TaskAssignmentSummary } from "./ledgerRow.js";

/** Everything known about a task when its row is made. */
export interface TaskFacts {
  packet: PacketRecord;
  /** Absent until the snapshot was read. That is treated like a record that can't be verified. */
  integrity: ProjectionIntegrity | undefined;
  heldLanes: readonly HeldLane[];
  needsOperator: boolean;
  run: ObservedRun;
  nowMs: number;
  assignments: TaskAssignmentSummary | undefined;
  /** The accepted work was merged. */
  isMerged?: boolean | undefined;
  /** The time of the last event about this task in the record. */
  lastEventAt?: string | undefined;
}

/**
 * Whether something overrides the agent's reports: the record can't be trusted, the lane is held,
 * or the operator has to decide.
 */
export function isOverruled({ integrity, heldLanes, needsOperator }: TaskFacts): boolean {
  return integrity !== "verified" || needsOperator || heldLanes.length > 0;
}

export const REVIEW_WAITING_STATES: ReadonlySet<StateRead> = new Set<StateRead>([
  "RETURNED",
  "REVIEW_READY",
  "RETURNED_UNREVIEWED",
]);

export const AWAITING_DISPATCH_STATES: ReadonlySet<StateRead> = new Set<StateRead>([
  "READY",
  "PROPOSED",
]);

export const SEALED_STATES: ReadonlySet<StateRead> = new Set<StateRead>([
  "AUDITED",
  "AUDITED_PARTIAL",
  "AUDITED_MERGEABLE",
  "MERGED",
  "DONE",
  "CLOSED",
]);
