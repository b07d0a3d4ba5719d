import path from "node:path";
import type { LaneProjection } from "../../../common/board/lanes.js";
import { TASK_ID_RE } from "../../../common/board/packet/packet.js";
import { eventPathOf } from "../../record/headRecords.js";
import { resolveStableAgentId } from "./agentIdentity.js";
import { canonicalTaskId } from "./fields.js";
import { findHeldLane } from "./laneControls.js";
import { laneProjectionFromWalk } from "./laneProjection.js";
import { heldVerbRefusal } from "./refusals.js";
import { walkWithSecondLook } from "./secondLook.js";

interface SpawnRequest {
  boardFolderPath: string;
  taskId?: string;
  /** A display label. */
  agent?: string;
  /** The registry id. */
  agentId?: string;
  /** As the refusal names it: "supervised run" or "agent wake". */
  verb: string;
}

/** Refuses to start an agent on a lane that is held, or when nobody can know whether it is. */
export async function assertLaneAdmitsSpawn(request: SpawnRequest): Promise<void> {
  const { boardFolderPath, agent = "", agentId, verb } = request;
  const taskId = canonicalTaskId(request.taskId ?? "");
  // A start without a task belongs to no lane.
  if (!path.isAbsolute(boardFolderPath) || !TASK_ID_RE.test(taskId)) return;

  const stableId = await resolveStableAgentId(boardFolderPath, agent, agentId);
  const eventPath = eventPathOf(boardFolderPath);
  const lanes = await walkWithSecondLook(eventPath).then(laneProjectionFromWalk, () => undefined);
  assertLaneNotHeld(lanes, taskId, stableId, verb);
}

/** The same for a caller that has just walked the record, and knows the lane by its registry id. */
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
