import type { BoardEventRecord } from "../../../common/boardRecord.js";
import { textOrAbsent } from "../../../common/json.js";
import { safeAgentSlug } from "../../../common/lanes.js";
import type { LatestLaneReturn, RecentDispatch } from "../../../common/opsSnapshot.js";
import { isConsoleAct } from "../../../common/packet/operatorActs.js";
import type { GuardRun } from "../../guard/guardActivity.js";

/**
 * The returns of the lanes that the recent dispatches name, from the whole validated record: returns
 * of other lanes can't push one out of view and leave an old pass looking fresh.
 */
export function laneReturnsOf(
  records: readonly BoardEventRecord[],
  dispatches: readonly RecentDispatch[],
): { latestLaneReturns: LatestLaneReturn[]; runs: GuardRun[] } {
  const lanes = trackedLanes(dispatches);
  const tasks = new Set(dispatches.map(({ taskId }) => taskId));
  records.forEach((record, index) => {
    const { type, taskId, agent, id, at, chainHash } = record;
    if (type !== "agent_signal" || typeof taskId !== "string" || !tasks.has(taskId)) return;
    if (typeof agent !== "string" || typeof id !== "string" || isConsoleAct(record)) return;
    const slug = safeAgentSlug(agent);
    lanes.get(keyOf(taskId, slug))?.returns.push({
      taskId,
      agent: slug,
      eventId: id,
      chainPosition: index + 1,
      chainHash,
      at: textOrAbsent(at),
    });
  });
  return {
    latestLaneReturns: [...lanes.values()]
      .flatMap(({ returns }) => returns.at(-1) ?? [])
      .sort((a, b) => b.chainPosition - a.chainPosition),
    runs: dispatches.flatMap((dispatch) => runOf(dispatch, lanes) ?? []),
  };
}

interface TrackedLane {
  /** Positions of its recent dispatches. */
  dispatched: number[];
  /** Oldest first. */
  returns: LatestLaneReturn[];
}

function trackedLanes(dispatches: readonly RecentDispatch[]): Map<string, TrackedLane> {
  const lanes = new Map<string, TrackedLane>();
  for (const dispatch of dispatches) {
    if (dispatch.chainPosition === undefined) continue;
    const key = laneKeyOf(dispatch);
    const lane = lanes.get(key) ?? { dispatched: [], returns: [] };
    lane.dispatched.push(dispatch.chainPosition);
    lanes.set(key, lane);
  }
  return lanes;
}

/** A run ends with its own return: the last one before the lane's next dispatch. */
function runOf(dispatch: RecentDispatch, lanes: Map<string, TrackedLane>): GuardRun | undefined {
  const { id, chainPosition, pin } = dispatch;
  const lane = lanes.get(laneKeyOf(dispatch));
  const workspace = textOrAbsent(pin?.sandboxWorkspace);
  if (!lane || chainPosition === undefined || workspace === undefined) return undefined;
  const next = Math.min(...lane.dispatched.filter((position) => position > chainPosition));
  const returned = lane.returns.findLast((entry) => entry.chainPosition < next)?.chainPosition;
  return {
    dispatchId: id,
    dispatchPosition: chainPosition,
    workspace,
    ...(returned !== undefined && returned > chainPosition && { returnPosition: returned }),
  };
}

function laneKeyOf({ taskId, agentId, agent }: RecentDispatch): string {
  return keyOf(taskId, safeAgentSlug(agentId ?? agent));
}

function keyOf(taskId: string, agentSlug: string): string {
  return `${agentSlug}::${taskId}`;
}
