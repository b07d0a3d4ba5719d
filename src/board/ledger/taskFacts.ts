import type { HeldLane, ProjectionIntegrity } from "../../../common/board/lanes.js";
import type { StateRead } from "../../../common/board/packet/states.js";
import type { PacketRecord } from "../packetRecord.js";
import type { ObservedRun, TaskAssignmentSummary } from "./ledgerRow.js";

/** All that is known of one task when it is judged. */
export interface TaskFacts {
  packet: PacketRecord;
  /** Absent: no read model yet, which is as good as unverifiable. */
  integrity: ProjectionIntegrity | undefined;
  heldLanes: readonly HeldLane[];
  needsOperator: boolean;
  run: ObservedRun;
  nowMs: number;
  assignments: TaskAssignmentSummary | undefined;
  /** When the record saw something happen on it last. */
  lastEventAt?: string | undefined;
}

/** Something stands above what agents report: the record can't be trusted, or the operator decides. */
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
