/**
 * Says who is working on a task, and whom a command from the operator reaches. If the record can't
 * be verified, all results are empty, because then nobody knows who has a lane.
 */
import {
  type Delivery,
  type FormerAssignee,
  type HeldLane,
  type LaneAssignment,
  laneControlId,
  type SteerCommand,
  safeAgentSlug,
} from "../../common/board/lanes.js";
import type { OpsSnapshot } from "../../common/board/opsSnapshot.js";
import { addTo } from "../../common/lib/groups.js";
import { byCollation } from "../../common/lib/signalText.js";
import {
  hasLaneAssignmentProjection,
  normalizePathKey,
  verifiedLaneIdentity,
} from "./laneRecords.js";
import { type LaneTarget, normalizeTaskId } from "./laneTarget.js";
import type { TaskAssignmentSummary } from "./ledger/ledgerRow.js";

type Ops = OpsSnapshot | null;

const isOfTask = (taskId: string) => (record: { taskId: string }) =>
  normalizeTaskId(record.taskId) === taskId;

// The lane of a command

export type LaneCommandTarget =
  | { kind: "resolved"; target: LaneTarget; assignment: LaneAssignment }
  | { kind: "ambiguous"; reason: string; laneIds: readonly string[] }
  | { kind: "unavailable" | "unverifiable"; reason: string };

interface LaneCommandQuestion {
  ops: Ops;
  taskId: string;
  agentId?: string;
  laneId?: string;
  packetPath?: string;
}

/** Finds the one assignment that a note or a reassignment applies to. */
export function resolveLaneCommandTarget(question: LaneCommandQuestion): LaneCommandTarget {
  const { ops } = question;
  if (!hasLaneAssignmentProjection(ops)) {
    const reason = "Assignment lineage is unavailable from a verified event-chain projection.";
    return { kind: "unverifiable", reason };
  }
  const taskId = normalizeTaskId(question.taskId);
  if (!taskId) return { kind: "unavailable", reason: "Task identity is unavailable." };

  const byLane = new Map<string, LaneAssignment>();
  for (const assignment of assignmentsFor(ops, taskId, question)) {
    if (!byLane.has(assignment.laneId)) byLane.set(assignment.laneId, assignment);
  }
  const [assignment, another] = byLane.values();
  if (another) {
    return {
      kind: "ambiguous",
      reason: "More than one current assignment matches this task; choose the exact lane.",
      laneIds: [...byLane.keys()].sort(),
    };
  }
  if (!assignment) {
    return {
      kind: "unavailable",
      reason:
        "No current chain-projected assignment matches this lane. Dispatch the exact lane before applying Davuz controls.",
    };
  }
  const target = verifiedLaneIdentity(assignment);
  return target
    ? { kind: "resolved", target, assignment }
    : {
        kind: "unverifiable",
        reason: "The projected assignment does not bind a valid exact lane identity.",
      };
}

function assignmentsFor(
  ops: OpsSnapshot,
  taskId: string,
  question: LaneCommandQuestion,
): readonly LaneAssignment[] {
  const candidates = assignmentsOfTask(ops, taskId, question.packetPath);
  const agent = question.agentId?.trim() && safeAgentSlug(question.agentId);
  const lane = question.laneId?.trim() || (agent && laneControlId(taskId, agent));
  if (!lane) return candidates;
  const named = candidates.filter(
    (assignment) => assignment.laneId === lane || safeAgentSlug(assignment.agent) === agent,
  );
  if (named.length > 0) return named;

  // The task was moved away from that lane, so its new lane is used.
  const former = ops.formerAssignees.filter(isOfTask(taskId));
  const ofAgent = former.filter(({ formerAgent }) => safeAgentSlug(formerAgent) === agent);
  const lanes = withLanesReached(
    [lane, ...ofAgent.map(({ formerLaneId }) => formerLaneId)],
    former,
    {
      from: "formerLaneId",
      to: "assignedLaneId",
    },
  );
  return candidates.filter(({ laneId }) => lanes.has(laneId));
}

function assignmentsOfTask(ops: OpsSnapshot, taskId: string, packetPath = ""): LaneAssignment[] {
  const packet = normalizePathKey(packetPath);
  return ops.laneAssignments
    .filter(isOfTask(taskId))
    .filter((assignment) => packet === "" || normalizePathKey(assignment.packetPath) === packet);
}

type LaneEnd = "formerLaneId" | "assignedLaneId";

/** These lanes, and all lanes that reassignments lead to from them. */
function withLanesReached(
  start: readonly string[],
  moves: readonly FormerAssignee[],
  { from, to }: { from: LaneEnd; to: LaneEnd },
): ReadonlySet<string> {
  const lanes = new Set(start);
  // A loop over a `Set` also visits items that are added meanwhile.
  for (const lane of lanes) {
    for (const move of moves) if (move[from] === lane) lanes.add(move[to]);
  }
  return lanes;
}

/** The lanes in which the task is being worked on. */
export function laneTargetsForTask(ops: Ops, taskId: string, packetPath?: string): LaneTarget[] {
  if (!hasLaneAssignmentProjection(ops)) return [];
  const targets = assignmentsOfTask(ops, normalizeTaskId(taskId), packetPath)
    .map(verifiedLaneIdentity)
    .filter((target) => target !== null);
  const byLane = new Map(targets.map((target) => [target.laneId, target]));
  return [...byLane.values()].sort((a, b) => byCollation(a.laneId, b.laneId));
}

// Facts about an assignment

interface ReassignTarget {
  /** The agent's slug. */
  id: string;
  label: string;
}

/**
 * The agents that can take over the task. Agents whose own lane on this task is in use or held are
 * left out.
 */
export function reassignTargets(
  ops: Ops,
  { taskId, agent }: Pick<LaneAssignment, "taskId" | "agent">,
): ReassignTarget[] {
  if (!ops) return [];
  const task = normalizeTaskId(taskId);
  const taken = new Set([
    laneControlId(task, agent),
    ...ops.laneAssignments.filter(isOfTask(task)).map(({ laneId }) => laneId),
    ...ops.heldLanes.map(({ laneId }) => laneId),
  ]);
  const targets: ReassignTarget[] = [];
  for (const { id, name, role } of ops.agents) {
    const laneId = laneControlId(task, id);
    if (!id.trim() || taken.has(laneId)) continue;
    taken.add(laneId);
    const slug = safeAgentSlug(id);
    const label = [name.trim() || slug, role.trim()].filter(Boolean).join(" · ");
    targets.push({ id: slug, label });
  }
  return targets.sort((a, b) => byCollation(a.label, b.label));
}

/** The lane itself, and all lanes from which the task was moved to it. */
export function lanesBefore(ops: Ops, taskId: string, laneId: string): ReadonlySet<string> {
  const former = ops?.formerAssignees.filter(isOfTask(normalizeTaskId(taskId))) ?? [];
  return withLanesReached([laneId], former, { from: "assignedLaneId", to: "formerLaneId" });
}

/**
 * The holds that apply to an assignment, including those on lanes from which the task was moved.
 */
export function composingHolds(
  ops: Ops,
  { taskId, laneId }: Pick<LaneAssignment, "taskId" | "laneId">,
): readonly HeldLane[] {
  if (ops?.laneControlIntegrity !== "verified") return [];
  const lanes = lanesBefore(ops, taskId, laneId);
  return ops.heldLanes.filter((held) => lanes.has(held.laneId));
}

/** The notes that must be included in the lane's next dispatch. */
export function pendingSteeringForLane(
  ops: Ops,
  { taskId, laneId }: Pick<LaneAssignment, "taskId" | "laneId">,
): readonly (SteerCommand & Delivery)[] {
  if (!hasLaneAssignmentProjection(ops)) return [];
  return ops.pendingSteering
    .filter(isOfTask(normalizeTaskId(taskId)))
    .filter(({ deliveryLaneId }) => deliveryLaneId === laneId);
}

// All tasks at once

/** By packet id. Undefined if there are no assignments. */
export function taskAssignmentSummaries(
  ops: Ops,
  packets: readonly { id: string }[],
): ReadonlyMap<string, TaskAssignmentSummary> | undefined {
  if (!hasLaneAssignmentProjection(ops)) return undefined;
  const { laneAssignments, formerAssignees, taskDispatchCounts } = ops;
  if (laneAssignments.length === 0 && formerAssignees.length === 0) return undefined;

  const reassigned = new Set(formerAssignees.map(({ taskId }) => normalizeTaskId(taskId)));
  const dispatches = new Map<string, { id: string; agent: string }[]>();
  for (const { taskId, assignmentId, reassignRecordId, agent } of laneAssignments) {
    const task = normalizeTaskId(taskId);
    if (reassignRecordId) reassigned.add(task);
    // A reassignment creates an assignment that nobody has been dispatched to yet.
    if (assignmentId === reassignRecordId) continue;
    addTo(dispatches, task, { id: assignmentId, agent });
  }
  return new Map(
    packets.map(({ id }) => {
      const task = normalizeTaskId(id);
      const summary: TaskAssignmentSummary = {
        reassigned: reassigned.has(task),
        currentDispatches: dispatches.get(task) ?? [],
        dispatchCount: taskDispatchCounts[task] ?? 0,
      };
      return [id, summary];
    }),
  );
}
