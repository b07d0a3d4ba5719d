/**
 * Finds the entries about one lane in a board's snapshot. The newest entries decide, and they may
 * be too old for the lists of recent ones, so the lists of open lanes are searched too.
 */
import type { DispatchRevision } from "../../common/board/dispatch.js";
import { type LaneAssignment, laneControlId, safeAgentSlug } from "../../common/board/lanes.js";
import type {
  LatestLaneReturn,
  OpsSnapshot,
  RecentDispatch,
  RecentSignal,
  RecentVerify,
} from "../../common/board/opsSnapshot.js";
import { stateClaimedBy } from "../../common/board/packet/returns.js";
import { addTo } from "../../common/lib/groups.js";
import { type LaneTarget, laneTarget } from "./laneTarget.js";

interface LaneRecord {
  taskId: string;
  /** Dispatches have the agent's id as well as the label that was requested. */
  agentId?: string;
  agent: string;
}

export function isLaneRecordFor(record: LaneRecord, taskId: string, agent: string): boolean {
  const laneAgent = record.agentId ?? record.agent;
  return record.taskId === taskId && safeAgentSlug(laneAgent) === safeAgentSlug(agent);
}

/** The dispatches of the lane, in no particular order. */
export function laneDispatches(
  ops: OpsSnapshot,
  taskId: string,
  agent: string,
): readonly RecentDispatch[] {
  return taskDispatches(ops, taskId).filter((dispatch) => isLaneRecordFor(dispatch, taskId, agent));
}

/** The dispatches of all lanes of a task, in no particular order. */
export function taskDispatches(ops: OpsSnapshot, taskId: string): readonly RecentDispatch[] {
  return recordsByTask(ops).dispatches.get(taskId) ?? [];
}

/** The verifications of a task, in no particular order. They name an isolated copy but no agent. */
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

/** What the agent has reported on the task since its last dispatch, the newest first. */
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

/** The last dispatch before a report or a verification. */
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
 * The State that a return claims. Undefined if the operator has to decide whose return it is, or
 * gave the task to another agent.
 */
export function claimedState(
  ops: OpsSnapshot,
  signal: RecentSignal | LatestLaneReturn,
): string | undefined {
  const laneId = laneControlId(signal.taskId, signal.agent);
  const isLate =
    signal.assignmentStatus !== undefined &&
    ops.formerAssignees.some(({ formerLaneId }) => formerLaneId === laneId);
  if (isLate) return undefined;
  return stateClaimedBy(signal, dispatchBefore(ops, signal)?.id);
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

/** The place of that return on the record, or 0. */
export function latestReturnAt(ops: OpsSnapshot, taskId: string, agent: string): number {
  return latestLaneReturn(ops, taskId, agent)?.chainPosition ?? 0;
}

/**
 * Identifies a lane's newest return. Its content isn't enough, because an agent often changes the same
 * files and writes the same report again. It stays the same when the record gets a copy of the return
 * from another file.
 */
export function returnIdOf(
  ops: OpsSnapshot | null,
  taskId: string,
  agent: string | null,
): string | null {
  const latest = ops && agent ? latestLaneReturn(ops, taskId, agent) : undefined;
  return latest ? (latest.copies?.[0] ?? latest.eventId) : null;
}

/** Whether changes were requested, and the agent hasn't returned its work since. */
export function isSentBack(ops: OpsSnapshot, taskId: string, agent: string): boolean {
  const request = openRequests(ops, taskId, agent).at(-1);
  return request?.reason !== undefined && request.at !== undefined;
}

/** What the operator wants changed then. What somebody else wants isn't his order. */
export function openChangeRequest(
  ops: OpsSnapshot,
  taskId: string,
  agent: string,
): DispatchRevision | undefined {
  const request = openRequests(ops, taskId, agent).findLast(({ isOthers }) => !isOthers);
  return request?.reason && request.at
    ? { reason: request.reason, requestedAt: request.at }
    : undefined;
}

function openRequests(ops: OpsSnapshot, taskId: string, agent: string) {
  const returnedAt = latestReturnAt(ops, taskId, agent);
  return ops.changeRequests.filter(
    (request) =>
      request.chainPosition >= returnedAt &&
      isLaneRecordFor({ ...request, agent: request.agent ?? agent }, taskId, agent),
  );
}

interface RecordsByTask {
  dispatches: ReadonlyMap<string, readonly RecentDispatch[]>;
  verifies: ReadonlyMap<string, readonly RecentVerify[]>;
}

/** Cached, because a page asks for each of its lanes. */
const known = new WeakMap<OpsSnapshot, RecordsByTask>();

function recordsByTask(ops: OpsSnapshot): RecordsByTask {
  const found = known.get(ops);
  if (found) return found;
  const records = {
    // Those of open lanes say more.
    dispatches: joinedByTask(ops.openLaneDispatches, ops.recentDispatches),
    verifies: joinedByTask(ops.openLaneVerifies, ops.recentVerifies),
  };
  known.set(ops, records);
  return records;
}

/** Joins both lists without duplicates. An entry's position in the record identifies it. */
function joinedByTask<Entry extends { taskId: string; chainPosition?: number }>(
  first: readonly Entry[],
  second: readonly Entry[],
): Map<string, Entry[]> {
  const places = new Set(first.map(({ chainPosition }) => chainPosition));
  const added = second.filter(({ chainPosition }) => !places.has(chainPosition));
  const byTask = new Map<string, Entry[]>();
  for (const entry of [...first, ...added]) addTo(byTask, entry.taskId, entry);
  return byTask;
}

// Positions in the record

export type Positioned<Entry> = Entry & { chainPosition: number };

/** An entry without a position was never verified. */
export function hasChainPosition<Entry extends { chainPosition?: number }>(
  entry: Entry,
): entry is Positioned<Entry> {
  return Number.isSafeInteger(entry.chainPosition) && Number(entry.chainPosition) > 0;
}

/** The newest entry by position. Times aren't used, because other programs write them. */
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

export interface Place {
  at: string;
  chainPosition?: number | undefined;
}

/** By their places in the record, or else by their times, since a clock may have been set back. */
export function isAfter(a: Place, b: Place): boolean {
  return a.chainPosition && b.chainPosition ? a.chainPosition > b.chainPosition : a.at > b.at;
}

// Assignments

/** Without a verified record, nobody knows who has a lane. */
export function hasLaneAssignmentProjection(
  ops: OpsSnapshot | null | undefined,
): ops is OpsSnapshot {
  return ops?.laneControlIntegrity === "verified";
}

/**
 * The lane of an assignment. Null if the assignment names a lane that doesn't match its task and
 * agent; such a lane is never used.
 */
export function verifiedLaneIdentity(
  assignment: Pick<LaneAssignment, "taskId" | "agent" | "packetPath" | "laneId">,
): LaneTarget | null {
  const { taskId, agent: agentId, packetPath, laneId } = assignment;
  const target = laneTarget({ taskId, agentId, packetPath });
  return target?.laneId === laneId ? target : null;
}

/** Normalizes a path for comparison. Double and trailing separators are kept. */
export function normalizePathKey(path: string): string {
  return path.trim().replaceAll("\\", "/").toLowerCase();
}
