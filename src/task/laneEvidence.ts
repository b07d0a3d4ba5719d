import type { OpsSnapshot } from "../../common/board/opsSnapshot.js";
import type { RunRecord } from "../../common/runs/runs.js";
import type { LaneVerifyRecord } from "../lanes/verifyState.js";
import type { CrewLaneStatus, ProjectRecord } from "./project/projectRecord.js";

/** What the board's record holds for one agent of a project. */
export interface LaneEvidence extends LaneVerifyRecord {
  /** Where the newest return of the lane stands on the record. */
  returnAnchor: string | null;
}

/** The board as the page last read it for one project and source. */
export interface BoardRead {
  projectId: string;
  boardFolderPath: string;
  sourceIdentity: string;
  /** By lane key. */
  lanes: Readonly<Record<string, LaneEvidence>>;
  ops: OpsSnapshot;
  /** Those of this board. */
  runs: readonly RunRecord[];
}

/** None for an agent that has no task yet. */
export function crewLaneKey({ id, taskId }: Pick<CrewLaneStatus, "id" | "taskId">): string | null {
  return taskId ? `${id}::${taskId}` : null;
}

/** Changes when the project points at something else. */
export function sourceIdentity({ source }: Pick<ProjectRecord, "source">): string {
  return source ? `${source.kind}:${source.target.trim()}` : "none";
}
