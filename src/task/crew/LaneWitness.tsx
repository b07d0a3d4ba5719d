/*
 * Shows the witness instrument for the lane whose key the task page store holds in witnessedLane,
 * taking the recorded events from the current board read. Closing sets that key back to null,
 * which removes the instrument again.
 */
import { agentDisplayName } from "../../agents/agentNames.js";
import { WitnessInstrument } from "../../lanes/witness/WitnessInstrument.js";
import type { ProjectRecord } from "../../project/projectRecord.js";
import { crewLaneKey } from "../state/laneEvidence.js";
import { useBoardRead, useTaskPage, useTaskPageStore } from "../state/taskPageStore.js";

/** Lets the operator follow an agent's return through the record. */
export function LaneWitness({ project }: { project: ProjectRecord }) {
  const page = useTaskPageStore();
  const laneKey = useTaskPage((state) => state.witnessedLane);
  const read = useBoardRead(project);
  const lane = project.crewStatus?.find((each) => crewLaneKey(each) === laneKey);
  // The key may match no lane of this project, and a matching lane without a task has no taskId to
  // hand on.
  if (laneKey === null || !lane?.taskId) return null;
  return (
    <WitnessInstrument
      ops={read?.ops ?? null}
      taskId={lane.taskId}
      agentId={lane.id}
      missionLabel={project.title}
      agentLabel={agentDisplayName(lane.id)}
      claimedVerdict={lane.returnVerdict ?? null}
      onClose={() => page.setState({ witnessedLane: null })}
    />
  );
}
