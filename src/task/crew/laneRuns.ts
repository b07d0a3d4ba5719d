import { isLiveStatus, type RunRecord } from "../../../common/runs/runs.js";
import { crewLaneKey, type LaneEvidence } from "../laneEvidence.js";
import type { CrewLaneStatus, ProjectRecord } from "../project/projectRecord.js";
import { crewInFlight } from "./crewSummary.js";

/** `runs`: the board's, newest first; null while they aren't known. */
type KnownRuns = readonly RunRecord[] | null;

/** The newest run of an agent since its work was sent to it. */
export function runOfLane(
  { id, taskId }: Pick<CrewLaneStatus, "id" | "taskId">,
  evidence: LaneEvidence | undefined,
  runs: KnownRuns,
): RunRecord | undefined {
  const sentAt = evidence?.pin?.dispatchAt ?? "";
  return runs?.find((run) => run.taskId === taskId && run.agent === id && run.startedAt >= sentAt);
}

/**
 * The last runs of all who are out, once each of them has ended without a return. Empty while one may
 * be at work: also whoever works in a program of his own.
 */
export function endedCrewRuns(
  { crewStatus = [] }: Pick<ProjectRecord, "crewStatus">,
  lanes: Readonly<Record<string, LaneEvidence>>,
  runs: KnownRuns,
): readonly RunRecord[] {
  const out = crewInFlight(crewStatus);
  const ended = out.flatMap((lane) => {
    const run = runOfLane(lane, lanes[crewLaneKey(lane) ?? ""], runs);
    return run && !isLiveStatus(run.status) && !run.returnLane ? run : [];
  });
  return ended.length === out.length ? ended : [];
}
