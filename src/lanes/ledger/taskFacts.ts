import type { HeldLane, ProjectionIntegrity } from "../../../common/board/lanes.js";
import type { TaskStanding } from "../../../common/board/standing.js";
import type { PacketRecord } from "../../board/packetRecord.js";
import type { LostReturn } from "../lostReturns.js";
import type { AgentReport, ObservedRun } from "./ledgerRow.js";

/** Everything known about a task when its row is made. */
export interface TaskFacts {
  packet: PacketRecord;
  standing: TaskStanding;
  /** Absent until the snapshot was read. That is treated like a record that can't be verified. */
  integrity: ProjectionIntegrity | undefined;
  heldLanes: readonly HeldLane[];
  needsOperator: boolean;
  lostReturns: readonly LostReturn[];
  run: ObservedRun;
  agentReport: AgentReport | null;
  /** The time of the last event about this task in the record. */
  lastEventAt?: string | undefined;
}

/**
 * Whether something overrides the agent's reports: the record can't be trusted, the lane is held,
 * or the operator has to decide.
 */
export function isOverruled({
  integrity,
  heldLanes,
  needsOperator,
}: Pick<TaskFacts, "integrity" | "heldLanes" | "needsOperator">): boolean {
  return integrity !== "verified" || needsOperator || heldLanes.length > 0;
}
