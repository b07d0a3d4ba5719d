import { isLiveStatus, type RunRecord } from "../../../common/runs/runs.js";
import type { CrewLaneStatus, ProjectRecord } from "../../project/projectRecord.js";
import { runWith } from "../../runs/runRecords.js";
import { crewInFlight } from "./crewSummary.js";
import { crewLaneKey, type LaneEvidence } from "./laneEvidence.js";

/** The board's runs, newest first. Null if they weren't read yet. */
type KnownRuns = readonly RunRecord[] | null;

/** The agent's newest run since it received the work. */
export function runOfLane(
  { id, taskId }: Pick<CrewLaneStatus, "id" | "taskId">,
  evidence: LaneEvidence | undefined,
  runs: KnownRuns,
): RunRecord | undefined {
  const pin = evidence?.pin;
  const dispatch = pin ? { id: pin.dispatchId, at: pin.dispatchAt } : undefined;
  return taskId ? runWith(dispatch, runs, { taskId, agent: id }) : undefined;
}

/**
 * The last run of each agent that is still expected to return, if all of them have ended. Empty if
 * any agent may still be working, including those that work in their own program.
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
