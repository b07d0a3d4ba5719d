import type { StateRead } from "../../../common/board/packet/states.js";
import { acceptedWork } from "../../lanes/acceptedWork.js";
import { laneLandedAt } from "../../lanes/laneRecords.js";
import { type BoardRead, crewLaneKey } from "../laneEvidence.js";

/** A task whose work the operator accepted, and what can still be done with it. */
export interface TakenTask {
  taskId: string;
  /** Undefined if the record doesn't say. */
  agentId: string | undefined;
  next: "land" | "landed" | "nothing";
}

export function takenTask(
  read: BoardRead | null,
  taskId: string,
  state: StateRead | undefined,
): TakenTask | null {
  const taken = acceptedWork(read?.ops, taskId, state);
  if (!read || !taken) return null;
  const { agent: id = "" } = taken;
  const hasCopy = Boolean(read.lanes[crewLaneKey({ id, taskId }) ?? ""]?.pin?.workspacePath);
  const isLanded = laneLandedAt(read.ops, taskId, id) !== null;
  return { taskId, agentId: taken.agent, next: isLanded ? "landed" : hasCopy ? "land" : "nothing" };
}
