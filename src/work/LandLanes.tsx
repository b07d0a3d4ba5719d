/*
 * Offers the merge of each lane of a task, or says that it has landed. The lanes come from the ops
 * snapshot, while merges made in this window come from the lane acts. LandLane looks up the copy
 * that belongs to the lane and gives PromoteLane the repository to merge into.
 */
import { repositoryBesideCopy } from "../../common/copyPlaces.js";
import type { OpsSnapshot } from "../../common/opsSnapshot.js";
import { useLaneActsOfTask } from "../lanes/laneActs.js";
import { laneTargetsForTask } from "../lanes/laneAssignments.js";
import { laneLandedAt } from "../lanes/laneRecords.js";
import { laneLabel } from "../lanes/laneTarget.js";
import { PromoteLane } from "../lanes/PromoteLane.js";
import { trustedDispatchPin } from "../lanes/verifyState.js";
import { timeAgo } from "../lib/times.js";
import { readDefaultRepoPath } from "../settings/workSettings.js";
import { useLaneDiff } from "./review/useLaneDiff.js";

interface Props {
  ops: OpsSnapshot;
  boardFolderPath: string;
  taskId: string;
  packetPath: string;
  onPromoted: () => void;
}

/** The merge of accepted work: one for each lane that has a copy. */
export function LandLanes({ ops, taskId, packetPath, ...rest }: Props) {
  const acts = useLaneActsOfTask(rest.boardFolderPath, taskId);
  const lanes = laneTargetsForTask(ops, taskId, packetPath);
  return lanes.map(({ laneId, agentId }) => {
    // A merge that was made here tells more of itself than the record does.
    const isTold = acts.some(({ name, place }) => name === "promotion" && place.lane === laneId);
    // Null also stands for a merge made here, so LandLane stays mounted and PromoteLane can go on
    // showing its own result. Without that, the recorded landing would replace it by the short
    // sentence.
    const landedAt = isTold ? null : laneLandedAt(ops, taskId, agentId);
    return landedAt === null ? (
      <LandLane
        key={laneId}
        label={lanes.length > 1 ? laneLabel({ laneId }) : null}
        {...{ ops, taskId, agentId, ...rest }}
      />
    ) : (
      <p key={laneId} className="verified">
        Landed — the work of {agentId} was merged {timeAgo(landedAt, Date.now())} · chain-recorded
      </p>
    );
  });
}

/**
 * The packet's path is needed only to find the lanes, so it isn't passed on.
 */
type LaneProps = Omit<Props, "packetPath"> & { agentId: string; label: string | null };

function LandLane({ ops, boardFolderPath, taskId, agentId, label, onPromoted }: LaneProps) {
  // The diff serves only the warning about uncommitted changes. The merge is offered while it is
  // still loading.
  const { value: diff } = useLaneDiff({ ops, boardFolderPath, taskId, agentId });
  const pin = trustedDispatchPin(ops, taskId, agentId);
  // Without a trusted pin there is no copy to merge from. The return comes after the hook, which
  // React needs to be called on each render.
  if (!pin.ok) return null;
  // The default repository may be another one by now.
  const repoPath = repositoryBesideCopy(pin.workspacePath) ?? readDefaultRepoPath();
  return (
    <div className="stack">
      {label && <p className="measured muted">{label}</p>}
      {diff?.uncommitted && <p className="pending">{uncommittedNote}</p>}
      <PromoteLane {...{ boardFolderPath, taskId, agentId, repoPath, onPromoted }} />
    </div>
  );
}

/**
 * Kept apart from the longer text below, because asking for changes is an option only while a
 * return is still being judged.
 */
const uncommittedNote = "Some changes in this copy aren't committed. A merge leaves them out.";
export const uncommittedReturnNote = `${uncommittedNote} Request changes to have them committed.`;
