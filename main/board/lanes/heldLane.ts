import path from "node:path";
import type { LaneProjection } from "../../../common/board/lanes.js";
import { TASK_ID_RE } from "../../../common/board/packet/packet.js";
import { eventPathOf } from "../../record/headRecords.js";
import { resolveStableAgentId } from "./agentIdentity.js";
import { canonicalTaskId } from "./fields.js";
import { findHeldLane } from "./laneHolds.js";
import { laneProjectionFromWalk } from "./laneProjection.js";
import { heldVerbRefusal } from "./refusals.js";
import { walkWithSecondLook } from "./secondLook.js";

interface SpawnRequest {
  boardFolderPath: string;
  taskId?: string;
  /** The agent's name as shown to the operator. */
  agent?: string;
  /** The agent's id. */
  agentId?: string;
  /** The refused action: "supervised run" or "agent wake". */
  verb: string;
}

/** Refuses to start an agent on a lane that is held, or whose state isn't known. */
export async function assertLaneAdmitsSpawn(request: SpawnRequest): Promise<void> {
  const { boardFolderPath, agent = "", agentId, verb } = request;
  const taskId = canonicalTaskId(request.taskId ?? "");
  // A start without a task doesn't belong to any lane.
  if (!path.isAbsolute(boardFolderPath) || !TASK_ID_RE.test(taskId)) return;

  const stableId = await resolveStableAgentId(boardFolderPath, agent, agentId);
  const eventPath = eventPathOf(boardFolderPath);
  const lanes = await walkWithSecondLook(eventPath).then(laneProjectionFromWalk, () => undefined);
  assertLaneNotHeld(lanes, taskId, stableId, verb);
}

/** The same for a caller that has just read the record and knows the agent's id. */
export function assertLaneNotHeld(
  lanes: LaneProjection | undefined,
  taskId: string,
  agentId: string,
  verb: string,
): void {
  if (lanes?.integrity !== "verified") {
    throw new Error(
      `${verb} refused: the event chain's lane-control projection cannot be validated, so it is not knowable whether this lane is HELD. Refusing to start work — an unreadable hold is never "no hold".`,
    );
  }
  const hold = findHeldLane(lanes.heldLanes, taskId, agentId);
  if (hold) throw heldVerbRefusal(verb, hold);
}
