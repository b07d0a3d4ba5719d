/*
 * Answers whether an agent's lane on a task is held, going by a board snapshot. It derives the
 * lane id from the task and agent, checks the snapshot's integrity, and only then searches the
 * held lanes.
 */
import { type HeldLane, laneControlId, safeAgentSlug } from "../../common/board/lanes.js";
import type { OpsSnapshot } from "../../common/board/opsSnapshot.js";
import { normalizeTaskId } from "./laneTarget.js";

/** Whether a lane is held. It counts as free only if a verified record says so. */
export type LaneHoldView = { taskId: string; agentId: string; laneId: string } & (
  | { kind: "held"; integrity: "verified"; hold: HeldLane }
  | { kind: "unheld"; integrity: "verified"; hold: null }
  | { kind: "unverifiable"; integrity: "unverifiable"; hold: null; reason: string }
);

export function laneHoldState(
  snapshot: Pick<OpsSnapshot, "laneControlIntegrity" | "heldLanes"> | null,
  task: string,
  agent: string,
): LaneHoldView {
  const taskId = normalizeTaskId(task);
  const laneId = laneControlId(taskId, agent);
  const lane = { taskId, agentId: safeAgentSlug(agent), laneId };
  // A null snapshot also ends up here, since the optional chain yields undefined. The holds aren't
  // consulted, so a hold in an unverified snapshot is reported as unverifiable, not as held.
  if (snapshot?.laneControlIntegrity !== "verified") {
    return {
      ...lane,
      kind: "unverifiable",
      integrity: "unverifiable",
      hold: null,
      reason: "Lane-control state is not available from a verified event-chain projection.",
    };
  }
  const hold = snapshot.heldLanes.find((held) => held.laneId === laneId);
  return hold
    ? { ...lane, kind: "held", integrity: "verified", hold }
    : { ...lane, kind: "unheld", integrity: "verified", hold: null };
}
