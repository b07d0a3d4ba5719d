import type { AutoReground, LaneTarget, SteerCommand } from "../../../common/board/lanes.js";
import { eventPathOf, type walkAnchoredEventChain } from "../../record/headRecords.js";
import { isOwnOrder } from "../../record/ownOrders.js";
import { assertLaneFree } from "../lanes/laneHolds.js";
import { lanesWithRecords } from "../lanes/laneProjection.js";
import { isPacketFile } from "../packets/packetPlace.js";

/** Everything that the lane's next dispatch must carry, in the order of the record. */
export interface LaneOrders {
  /** The lane's current assignment, if it has one. */
  assignmentId: string | undefined;
  steering: SteerCommand[];
  regrounds: AutoReground[];
  /** Somebody else has given orders on this task too, which stand in its packet. */
  hasOthers: boolean;
}

/** Refuses a lane that can't be dispatched now. Only the record decides, never the packet. */
export async function readLaneOrders(
  boardFolderPath: string,
  { laneId, taskId, agent, packetPath }: LaneTarget,
  walk: typeof walkAnchoredEventChain,
): Promise<LaneOrders> {
  const { lanes, records } = await lanesWithRecords(eventPathOf(boardFolderPath), walk);
  assertLaneFree("dispatch", lanes, taskId, agent);
  const assignment = lanes.assignments.find((current) => current.laneId === laneId);
  if (assignment && !(await isPacketFile(packetPath, boardFolderPath, assignment))) {
    throw new Error(
      `dispatch refused: ${laneId} is assigned to packet ${assignment.packetPath}, not ${packetPath}. Refresh the exact lane target.`,
    );
  }
  const forThisLane = ({ deliveryLaneId }: { deliveryLaneId: string }) => deliveryLaneId === laneId;
  return {
    assignmentId: assignment?.assignmentId,
    steering: lanes.pendingSteering.filter(forThisLane),
    regrounds: lanes.pendingRegrounds.filter(forThisLane),
    hasOthers: records.some(
      (record) => record.taskId === taskId && !isOwnOrder(boardFolderPath, record),
    ),
  };
}
