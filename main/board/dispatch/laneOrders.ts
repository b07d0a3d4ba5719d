import type { BoardEventRecord } from "../../../common/board/boardRecord.js";
import {
  type AutoReground,
  type FormerAssignee,
  type LaneTarget,
  laneControlId,
  type SteerCommand,
} from "../../../common/board/lanes.js";
import { textOrEmpty, textsIn } from "../../../common/lib/json.js";
import { eventPathOf, type walkAnchoredEventChain } from "../../record/headRecords.js";
import { isOwnOrder } from "../../record/ownOrders.js";
import { textFields } from "../lanes/fields.js";
import { assertLaneFree } from "../lanes/laneHolds.js";
import { lanesWithRecords } from "../lanes/laneProjection.js";
import { isPacketFile } from "../packets/packetPlace.js";
import { finishedAt } from "../readModel/laneReturns.js";

/** Everything that the lane's next dispatch must carry, in the order of the record. */
export interface LaneOrders {
  /** The lane's current assignment, if it has one. */
  assignmentId: string | undefined;
  steering: SteerCommand[];
  regrounds: AutoReground[];
  /**
   * What the operator has asked for, also of agents that had the task before, until it is met: his
   * requests for changes, and notes that have gone out already.
   */
  requests: readonly OpenRequest[];
  /** When he made those that were met. */
  met: ReadonlySet<unknown>;
  /** The agents from which he took the task. */
  former: readonly FormerAssignee[];
  /** Somebody else has given orders on this task too, which stand in its packet. */
  hasOthers: boolean;
}

export interface OpenRequest {
  /** Whom he asked. */
  agent: string;
  /** Word for word. */
  reason: string;
  /** A note, which may have answered a question. */
  isNote?: true;
  at: string;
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
  const isOwn = (record: BoardEventRecord) => isOwnOrder(boardFolderPath, record);
  const former = lanes.formerAssignees.filter(({ assignedLaneId }) => assignedLaneId === laneId);
  const moved = former[0] && records[former[0].chainPosition - 1];
  const pending = new Set<unknown>(lanes.pendingSteering.map(({ id }) => id));
  const forThisLane = ({ deliveryLaneId }: { deliveryLaneId: string }) => deliveryLaneId === laneId;
  const { met, open } = requestsOf(records, { taskId, laneId, former });
  return {
    assignmentId: assignment?.assignmentId,
    steering: lanes.pendingSteering.filter(forThisLane),
    regrounds: lanes.pendingRegrounds.filter(forThisLane),
    requests: open
      .filter((record) => isOwn(record) && !pending.has(record.id))
      .flatMap((record) => requestIn(record) ?? []),
    met: new Set(met.map(({ at }) => at)),
    former: moved && isOwn(moved) ? former : [],
    hasOthers: records.some((record) => record.taskId === taskId && !isOwn(record)),
  };
}

interface HeldTask {
  taskId: string;
  laneId: string;
  /** The lanes that had the task before. */
  former: readonly FormerAssignee[];
}

/**
 * What any of these lanes was asked for. It is met once one of them has returned finished work while it
 * had the task. The operator may also have accepted what nobody returned.
 */
function requestsOf(
  records: readonly BoardEventRecord[],
  { taskId, laneId, former }: HeldTask,
): Record<"met" | "open", BoardEventRecord[]> {
  const acceptedAt = records.findLastIndex(
    (record) =>
      record.taskId === taskId && (record.type === "accept" || record.type === "accept_override"),
  );
  const metUntil = Math.max(
    acceptedAt + 1,
    finishedAt(records, laneId),
    ...former.map((lane) => finishedAt(records, lane.formerLaneId, lane.chainPosition)),
  );
  const laneIds = [laneId, ...former.map(({ formerLaneId }) => formerLaneId)];
  const isRequest = ({ type, action, agent, ...record }: BoardEventRecord) =>
    (type === "request_changes" || action === "operator_steer") &&
    record.taskId === taskId &&
    laneIds.includes(laneControlId(taskId, textOrEmpty(agent)));
  const since = records.slice(metUntil);
  // A note counts from the start that took it along: who returned before hadn't read it.
  const takenSince = new Set<unknown>(
    since.flatMap(({ steeringRecordIds }) => textsIn(steeringRecordIds)),
  );
  const before = records.slice(0, metUntil).filter(isRequest);
  return {
    met: before.filter(({ id }) => !takenSince.has(id)),
    open: [...before.filter(({ id }) => takenSince.has(id)), ...since.filter(isRequest)],
  };
}

function requestIn(record: BoardEventRecord): OpenRequest | undefined {
  const steer = textFields(record, "agent", "note", "at");
  return steer
    ? { ...steer, reason: steer.note, isNote: true }
    : textFields(record, "agent", "reason", "at");
}
