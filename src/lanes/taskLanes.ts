import type { OpsSnapshot } from "../../common/board/opsSnapshot.js";
import { laneTargetsForTask } from "./laneAssignments.js";
import { type LaneHoldView, laneHoldState } from "./laneHold.js";
import { type LaneTarget, laneTarget, normalizeTaskId } from "./laneTarget.js";
import { resolveLaneTarget } from "./resolveLaneTarget.js";

export interface TaskLanes {
  /** Lanes that can be held or released, each on its own. */
  hold: readonly { target: LaneTarget; view: LaneHoldView }[];
  /** Lanes in which the task is being worked on. */
  command: readonly LaneTarget[];
  /** Several lanes match, and it isn't clear which one is meant. */
  ambiguous: readonly string[];
}

/** The lanes of a task that the operator can act on. */
export function taskLanes(ops: OpsSnapshot, taskId: string, packetPath: string): TaskLanes {
  const current = laneTargetsForTask(ops, taskId, packetPath);
  const held = ops.heldLanes
    .filter((lane) => normalizeTaskId(lane.taskId) === normalizeTaskId(taskId))
    .map(({ agent, packetPath: ofLane }) =>
      laneTarget({ taskId, agentId: agent, packetPath: ofLane || packetPath }),
    )
    .filter((target) => target !== null);
  const known = new Map([...current, ...held].map((target) => [target.laneId, target]));
  const resolved = known.size > 0 ? null : resolveLaneTarget({ ops, taskId, packetPath });
  const targets = resolved?.kind === "resolved" ? [resolved.target] : [...known.values()];
  return {
    hold: targets.map((target) => ({ target, view: laneHoldState(ops, taskId, target.agentId) })),
    command: current.length > 0 ? current : targets,
    ambiguous: resolved?.kind === "ambiguous" ? resolved.laneIds : [],
  };
}

export function noLaneNote({ ambiguous }: TaskLanes): string {
  return ambiguous.length > 0
    ? `Choose an exact agent run before applying verbs — matching runs: ${ambiguous.join(", ")}.`
    : "No agent is assigned yet — start this task to open Hold / Steer / Reassign.";
}
