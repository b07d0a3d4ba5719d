import type { BoardEventRecord } from "../../../common/board/boardRecord.js";
import type { LaneProjection } from "../../../common/board/lanes.js";
import { type AnchoredEventChainWalk, walkAnchoredEventChain } from "../../record/headRecords.js";
import { rememberedWithWalk } from "../../record/walkMemory.js";
import { deriveLaneAuthority } from "./laneAuthority.js";
import { deriveHeldLanes, laneControlSchemaValid } from "./laneHolds.js";

/**
 * The state of all lanes, on which every lane check is based. Never rejects: if anything goes wrong,
 * the lanes count as unverifiable. A caller without the append lock gives `walkWithSecondLook`.
 */
export async function heldLanesFromEventPath(
  eventPath: string,
  walk = walkAnchoredEventChain,
): Promise<LaneProjection> {
  return (await lanesWithRecords(eventPath, walk)).lanes;
}

/** The same with the records it is based on, for a writer that has to try out its own record. */
export async function lanesWithRecords(
  eventPath: string,
  walk = walkAnchoredEventChain,
): Promise<{ lanes: LaneProjection; records: readonly BoardEventRecord[] }> {
  try {
    const walked = await walk(eventPath);
    return { lanes: laneProjectionFromWalk(walked), records: walked.chained };
  } catch {
    return { lanes: UNVERIFIABLE, records: [] };
  }
}

export function laneProjectionFromWalk(walk: AnchoredEventChainWalk): LaneProjection {
  return walk.anchorValid ? projectLanes(walk.chained) : UNVERIFIABLE;
}

const UNVERIFIABLE: LaneProjection = {
  integrity: "unverifiable",
  heldLanes: [],
  commands: [],
  assignments: [],
  pendingSteering: [],
  pendingRegrounds: [],
  formerAssignees: [],
};

/** `records` are the validated ones. */
export const projectLanes = rememberedWithWalk(
  (records: readonly BoardEventRecord[]): LaneProjection => {
    const { valid, ...lists } = deriveLaneAuthority(records);
    if (!valid || !laneControlSchemaValid(records)) return UNVERIFIABLE;
    return { integrity: "verified", heldLanes: deriveHeldLanes(records), ...lists };
  },
);
