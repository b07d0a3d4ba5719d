/**
 * The records of one lane in a board's read model. A lane is judged by its newest records, and these
 * may have left the recent lists long ago, so both sources are read as one.
 */
import { type LaneAssignment, safeAgentSlug } from "../../common/board/lanes.js";
import type {
  LatestLaneReturn,
  OpsSnapshot,
  RecentDispatch,
  RecentSignal,
  RecentVerify,
} from "../../common/board/opsSnapshot.js";
import { type LaneTarget, laneTarget } from "./laneTarget.js";

interface LaneRecord {
  taskId: string;
  /** A dispatch has the agent's id beside the label under which it was asked for. */
  agentId?: string;
  agent: string;
}

export function isLaneRecordFor(record: LaneRecord, taskId: string, agent: string): boolean {
  const laneAgent = record.agentId ?? record.agent;
  return record.taskId === taskId && safeAgentSlug(laneAgent) === safeAgentSlug(agent);
}

/** The lane's dispatches, in no order. */
export function laneDispatches(
  ops: OpsSnapshot,
  taskId: string,
  agent: string,
): readonly RecentDispatch[] {
  return taskDispatches(ops, taskId).filter((dispatch) => isLaneRecordFor(dispatch, taskId, agent));
}

/** Those of all lanes of a task, in no order. */
export function taskDispatches(ops: OpsSnapshot, taskId: string): readonly RecentDispatch[] {
  return recordsByTask(ops).dispatches.get(taskId) ?? [];
}

/** The task's verifications, in no order: they name a copy and no agent. */
export function taskVerifies(ops: OpsSnapshot, taskId: string): readonly RecentVerify[] {
  return recordsByTask(ops).verifies.get(taskId) ?? [];
}

export function latestDispatchFor(
  ops: OpsSnapshot,
  taskId: string,
  agent: string,
): Positioned<RecentDispatch> | undefined {
  return highestChainPositioned(laneDispatches(ops, taskId, agent));
}

/** What the agent reported on the task since it was sent out last, the newest first. */
export function signalsOfRound(
  ops: OpsSnapshot,
  taskId: string,
  agent: string,
): readonly RecentSignal[] {
  const sentAt = latestDispatchFor(ops, taskId, agent)?.chainPosition ?? 0;
  return ops.recentSignals.filter(
    (signal) =>
      isLaneRecordFor(signal, taskId, agent) && (signal.chainPosition ?? Infinity) > sentAt,
  );
}

/** The dispatch that a report, or a check of its work, came after. */
export function dispatchBefore(
  ops: OpsSnapshot,
  { taskId, agent, chainPosition = Infinity }: LaneRecord & { chainPosition?: number },
): Positioned<RecentDispatch> | undefined {
  const earlier = laneDispatches(ops, taskId, agent).filter(
    (dispatch) => (dispatch.chainPosition ?? Infinity) < chainPosition,
  );
  return highestChainPositioned(earlier);
}

/**
 * The State that a return claims. The record withholds what names its dispatch in a packet, where
 * anybody can write; but nobody else has a claim to the dispatch with which its agent was sent out.
 * Undefined: the operator has to decide whose return it is.
 */
export function claimedState(ops: OpsSnapshot, signal: RecentSignal): string | undefined {
  const { assignmentStatus, dispatchId, state, originalState } = signal;
  if (assignmentStatus === undefined) return state;
  const isOwn =
    assignmentStatus === "assignment_unbound" &&
    dispatchId !== undefined &&
    dispatchId === dispatchBefore(ops, signal)?.id;
  return isOwn ? originalState : undefined;
}

export function latestLaneReturn(
  ops: OpsSnapshot,
  taskId: string,
  agent: string,
): LatestLaneReturn | undefined {
  return highestChainPositioned(
    ops.latestLaneReturns.filter((entry) => isLaneRecordFor(entry, taskId, agent)),
  );
}

/** Its agent got a change request for what it had returned, and hasn't returned since. */
export function isSentBack(ops: OpsSnapshot, taskId: string, agent: string): boolean {
  const returnedAt = latestLaneReturn(ops, taskId, agent)?.chainPosition ?? Infinity;
  const sentAt = latestDispatchFor(ops, taskId, agent)?.chainPosition ?? 0;
  return ops.changeRequests.some(
    (request) =>
      request.taskId === taskId &&
      request.chainPosition > returnedAt &&
      request.chainPosition < sentAt,
  );
}

/** When the lane's work was merged. What its agent says afterwards is a note: only a new start counts. */
export function laneLandedAt(ops: OpsSnapshot, taskId: string, agentId: string): string | null {
  const promotion = ops.promotions.findLast((entry) => isLaneRecordFor(entry, taskId, agentId));
  const sentBack = ops.changeRequests.findLast((request) => request.taskId === taskId);
  const opened = Math.max(
    latestDispatchFor(ops, taskId, agentId)?.chainPosition ?? 0,
    sentBack?.chainPosition ?? 0,
  );
  return promotion && promotion.chainPosition > opened ? promotion.at : null;
}

interface RecordsByTask {
  dispatches: ReadonlyMap<string, readonly RecentDispatch[]>;
  verifies: ReadonlyMap<string, readonly RecentVerify[]>;
}

/** A page asks for each of its lanes, so a read model is gone through once. */
const known = new WeakMap<OpsSnapshot, RecordsByTask>();

function recordsByTask(ops: OpsSnapshot): RecordsByTask {
  const found = known.get(ops);
  if (found) return found;
  const records = {
    dispatches: joinedByTask(ops.recentDispatches, ops.openLaneDispatches),
    verifies: joinedByTask(ops.recentVerifies, ops.openLaneVerifies),
  };
  known.set(ops, records);
  return records;
}

/** Each place on the record counts once. */
function joinedByTask<Entry extends { taskId: string; chainPosition?: number }>(
  recent: readonly Entry[],
  open: readonly Entry[],
): Map<string, Entry[]> {
  const places = new Set(recent.map(({ chainPosition }) => chainPosition));
  const added = open.filter(({ chainPosition }) => !places.has(chainPosition));
  const byTask = new Map<string, Entry[]>();
  for (const entry of [...recent, ...added]) {
    const ofTask = byTask.get(entry.taskId);
    if (ofTask) ofTask.push(entry);
    else byTask.set(entry.taskId, [entry]);
  }
  return byTask;
}

// Places on the record

export type Positioned<Entry> = Entry & { chainPosition: number };

/** An entry without a place was never proven. */
export function hasChainPosition<Entry extends { chainPosition?: number }>(
  entry: Entry,
): entry is Positioned<Entry> {
  return Number.isSafeInteger(entry.chainPosition) && Number(entry.chainPosition) > 0;
}

/** The newest one. Times never decide: other programs write them. */
export function highestChainPositioned<Entry extends { chainPosition?: number }>(
  entries: readonly Entry[],
): Positioned<Entry> | undefined {
  let newest: Positioned<Entry> | undefined;
  for (const entry of entries) {
    if (!hasChainPosition(entry)) continue;
    if (!newest || entry.chainPosition > newest.chainPosition) newest = entry;
  }
  return newest;
}

// Assignments

/** Without it nobody can say who holds a lane. */
export function hasLaneAssignmentProjection(
  ops: OpsSnapshot | null | undefined,
): ops is OpsSnapshot {
  return ops?.laneControlIntegrity === "verified";
}

/** The lane of an assignment. One that names another lane than its own is never acted on. */
export function verifiedLaneIdentity(
  assignment: Pick<LaneAssignment, "taskId" | "agent" | "packetPath" | "laneId">,
): LaneTarget | null {
  const { taskId, agent: agentId, packetPath, laneId } = assignment;
  const target = laneTarget({ taskId, agentId, packetPath });
  return target?.laneId === laneId ? target : null;
}

/** The form in which packets are compared. Doubled and trailing separators count. */
export function normalizePathKey(path: string): string {
  return path.trim().replaceAll("\\", "/").toLowerCase();
}
