import { safeAgentSlug } from "../../common/board/lanes.js";
import type { OpsSnapshot, RecentDispatch } from "../../common/board/opsSnapshot.js";
import { type LaneTarget, laneTarget, normalizeTaskId } from "./laneTarget.js";

type LaneResolution =
  | { kind: "resolved"; target: LaneTarget }
  | { kind: "ambiguous"; taskId: string; laneIds: readonly string[]; reason: string }
  | {
      kind: "unavailable";
      taskId: string;
      reason: "invalid-task" | "packet-path-unavailable" | "lane-unavailable";
    };

export interface LaneQuestion {
  taskId: string;
  agentId?: string;
  packetPath?: string;
  ops?: Pick<OpsSnapshot, "recentDispatches" | "openLaneDispatches" | "heldLanes">;
}

/** Finds the lane that an action applies to, even if the caller knows only the task. */
export function resolveLaneTarget(question: LaneQuestion): LaneResolution {
  const taskId = normalizeTaskId(question.taskId);
  if (!taskId) return { kind: "unavailable", taskId, reason: "invalid-task" };
  const agentId = question.agentId?.trim() ?? "";
  const packetPath = question.packetPath?.trim() ?? "";
  const named = laneTarget({ taskId, agentId, packetPath });
  if (named) return { kind: "resolved", target: named };

  const wanted = agentId && safeAgentSlug(agentId);
  const found = new Map<string, LaneTarget>();
  for (const lane of lanesOfTask(taskId, question.ops)) {
    const target = laneTarget({ ...lane, packetPath: packetPath || lane.packetPath });
    if (!target || (wanted && target.agentId !== wanted) || found.has(target.laneId)) continue;
    found.set(target.laneId, target);
  }
  const [target, another] = found.values();
  if (target && another) {
    return {
      kind: "ambiguous",
      taskId,
      laneIds: [...found.keys()].sort(),
      reason:
        "More than one agent lane matches this task; choose the exact lane before applying an operator verb.",
    };
  }
  if (target) return { kind: "resolved", target };
  const reason = wanted ? "packet-path-unavailable" : "lane-unavailable";
  return { kind: "unavailable", taskId, reason };
}

/** The lanes of dispatches, the newest first, and then the lanes that are held. */
function lanesOfTask(taskId: string, ops: LaneQuestion["ops"]) {
  if (!ops) return [];
  const isOfTask = (record: { taskId: string }) => normalizeTaskId(record.taskId) === taskId;
  return [
    // The dispatch of an open lane may be too old for the list of recent ones.
    ...[...ops.recentDispatches, ...ops.openLaneDispatches]
      .filter(isOfTask)
      .sort(newestFirst)
      // The requested label, such as "Claude Code", could lead to another lane than the agent's id.
      .map(({ agentId, agent, packetPath }) => ({ taskId, agentId: agentId || agent, packetPath })),
    ...ops.heldLanes
      .filter(isOfTask)
      .map(({ agent, packetPath }) => ({ taskId, agentId: agent, packetPath })),
  ];
}

function newestFirst(a: RecentDispatch, b: RecentDispatch): number {
  const byPosition = (b.chainPosition ?? -1) - (a.chainPosition ?? -1);
  if (byPosition !== 0) return byPosition;
  if (a.at !== b.at) return a.at < b.at ? 1 : -1;
  return a.id.localeCompare(b.id);
}
