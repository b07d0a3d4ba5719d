import { type FormerAssignee, laneControlId, safeAgentSlug } from "../../common/board/lanes.js";
import type { OpsSnapshot } from "../../common/board/opsSnapshot.js";
import type { UnfilledReturn } from "../../common/board/packet/returns.js";
import { laneOf, type TaskStanding } from "../../common/board/standing.js";
import { addTo } from "../../common/lib/groups.js";
import type { RunRecord } from "../../common/runs/runs.js";
import { nameOnBoard } from "../agents/agentNames.js";
import { clipOneLine } from "../lib/shortTexts.js";
import { hasLaneAssignmentProjection } from "./laneRecords.js";
import { normalizeTaskId } from "./laneTarget.js";

/** A return that doesn't count, although an agent wrote it. The operator has to know of it. */
export interface LostReturn {
  /** For lists. */
  label: string;
  /** Why it doesn't count, and what can be done about it. */
  text: string;
  /** The agent's name, if its lane waits for this answer and it left a placeholder in it. */
  unfilledBy?: string;
}

type LostReturnsOf = (taskId: string, standing: TaskStanding) => readonly LostReturn[];

const NONE: readonly LostReturn[] = [];
const searched = new WeakMap<OpsSnapshot, LostReturnsOf>();

/** Searches the snapshot once for all tasks. */
export function lostReturns(ops: OpsSnapshot | null): LostReturnsOf {
  if (!ops) return () => NONE;
  const known = searched.get(ops) ?? searchAll(ops);
  searched.set(ops, known);
  return known;
}

function searchAll(ops: OpsSnapshot): LostReturnsOf {
  const late = lateReturns(ops);
  const unfilled = new Map<string, UnfilledReturn[]>();
  for (const entry of ops.unfilledReturns) addTo(unfilled, entry.taskId, entry);
  return (taskId, standing) => {
    const isOwed = ({ agent }: UnfilledReturn) => {
      const { stage, returned } = laneOf(standing, agent) ?? {};
      return returned === undefined && (stage === "given" || stage === "ended");
    };
    const ofTask = unfilled.get(taskId)?.filter(isOwed) ?? NONE_UNFILLED;
    const found = [
      ...(late.get(taskId) ?? NONE),
      ...ofTask.map((entry) => unfilledReturn(entry, ops)),
    ];
    return found.length > 0 ? found : NONE;
  };
}

const NONE_UNFILLED: readonly UnfilledReturn[] = [];

/** Why the return of a run's agent doesn't count, if its lane still waits for one. */
export function unfilledReturnText(
  ops: OpsSnapshot | null,
  run: Pick<RunRecord, "taskId" | "agent">,
): string | undefined {
  const found = ops?.unfilledReturns.find(
    ({ taskId, agent }) => taskId === run.taskId && agent === safeAgentSlug(run.agent),
  );
  return ops && found ? unfilledReturn(found, ops).text : undefined;
}

/**
 * By task, the newest one of each former agent. Some of them name their dispatch, and then the
 * record doesn't say that they come from a former agent.
 */
function lateReturns(ops: OpsSnapshot): ReadonlyMap<string, readonly LostReturn[]> {
  const late = new Map<string, LostReturn[]>();
  if (!hasLaneAssignmentProjection(ops)) return late;
  const { agents, acceptedTasks, changeRequests, laneAssignments, promotions } = ops;
  const laneOfAgent = (taskId: string, agent: string) =>
    laneControlId(taskId, nameOnBoard(agent, agents));
  const moves = new Map(
    ops.formerAssignees.map((move) => [laneOfAgent(move.taskId, move.formerAgent), move]),
  );
  const newestActs = new Map<string, number>();
  for (const act of [acceptedTasks, changeRequests, laneAssignments, promotions].flat()) {
    const newest = Math.max(act.chainPosition, newestActs.get(act.taskId) ?? 0);
    newestActs.set(act.taskId, newest);
  }
  const told = new Set<string>();
  for (const { taskId, returningAgent, chainPosition, verdict } of ops.formerAssigneeReturns) {
    const lane = laneOfAgent(taskId, returningAgent);
    const move = moves.get(lane);
    if (!move || told.has(lane)) continue;
    told.add(lane);
    // The operator's next act on the task settles it. The move itself is one.
    if (chainPosition < (newestActs.get(taskId) ?? 0)) continue;
    addTo(late, normalizeTaskId(taskId), lateReturn(move, verdict, ops));
  }
  return late;
}

/** The tasks that a former agent returned, so that the operator has something to decide. */
export function reassignedTaskIds(ops: OpsSnapshot | null): ReadonlySet<string> {
  return new Set(ops ? lateReturns(ops).keys() : []);
}

const QUOTED_CHARS = 200;

function lateReturn(
  { formerAgent, assignedAgent }: FormerAssignee,
  verdict: string | undefined,
  { agents }: OpsSnapshot,
): LostReturn {
  const agent = nameOnBoard(formerAgent, agents);
  const successor = nameOnBoard(assignedAgent, agents);
  const words = clipOneLine(verdict, QUOTED_CHARS);
  return {
    label: `${agent} returned late`,
    text: `${agent} returned this after you had given it to ${successor}, so it doesn’t count${words ? `: “${words}”` : "."} To go on with it, REASSIGN the task to ${agent}.`,
  };
}

function unfilledReturn({ agent, lines }: UnfilledReturn, { agents }: OpsSnapshot): LostReturn {
  const name = nameOnBoard(agent, agents);
  const left = lines.map((line) => `“${line}”`).join(", ");
  return {
    unfilledBy: name,
    label: `${name}’s return is incomplete`,
    text: `${name} tried to return this, but left the template’s text in ${left}, so it doesn’t count: have it return again with that filled in.`,
  };
}
