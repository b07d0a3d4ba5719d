import type { OpsSnapshot } from "../../../common/board/opsSnapshot.js";
import type { RunRecord } from "../../../common/runs/runs.js";
import { beganWithoutChecks, type LaneVerifyRecord } from "../../lanes/verifyState.js";
import type { CrewLaneStatus, ProjectRecord } from "../../project/projectRecord.js";

/** What the board's record contains about one agent of a project. */
export interface LaneEvidence extends LaneVerifyRecord {
  /** Identifies the lane's newest return in the record. */
  returnAnchor: string | null;
}

/** The board's data as last read for one project and its source. */
export interface BoardRead {
  projectId: string;
  boardFolderPath: string;
  sourceIdentity: string;
  /** By lane key. */
  lanes: Readonly<Record<string, LaneEvidence>>;
  ops: OpsSnapshot;
  /** The runs of this board. */
  runs: readonly RunRecord[];
}

/** Null for an agent that has no task yet. */
export function crewLaneKey({ id, taskId }: Pick<CrewLaneStatus, "id" | "taskId">): string | null {
  return taskId ? `${id}::${taskId}` : null;
}

/** Whether none of the returned work has checks that could run. */
export function isWithoutChecks(
  crew: readonly CrewLaneStatus[],
  lanes: BoardRead["lanes"] = {},
): boolean {
  return crew
    .filter(({ status }) => status === "returned")
    .every((lane) => beganWithoutChecks(lanes[crewLaneKey(lane) ?? ""]?.state));
}

/** Identifies a project's source. It changes when the project gets another one. */
export function sourceIdentity({ source }: Pick<ProjectRecord, "source">): string {
  return source ? `${source.kind}:${source.target.trim()}` : "none";
}
