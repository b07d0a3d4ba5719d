import type { OpsSnapshot } from "../../../common/board/opsSnapshot.js";
import { useBoard } from "../../board/useBoard.js";
import { LaneCommandControl } from "../../laneControls/LaneCommandControl.js";
import { LaneHoldControl } from "../../laneControls/LaneHoldControl.js";
import { laneHoldState } from "../../lanes/laneHold.js";
import { resolveLaneTarget } from "../../lanes/resolveLaneTarget.js";
import type { TowerTick } from "./sentenceParts.js";

/** The actions on the lane that a sentence is about. */
export function TowerLaneActions({ tick, ops }: { tick: TowerTick; ops: OpsSnapshot }) {
  const boardFolderPath = useBoard((board) => board.folderPath);
  const { kind, taskId, agent: agentId, packetPath } = tick;
  // For a review, the agent is the adversary, which has no lane on the task.
  if (!taskId || !agentId || kind === "gauntlet") return null;
  const lane = resolveLaneTarget({ taskId, agentId, ops, ...(packetPath && { packetPath }) });
  if (lane.kind !== "resolved") return null;
  const { target } = lane;
  const shared = { boardFolderPath, target, ops };
  return (
    <span className="lane-acts">
      <LaneHoldControl
        {...shared}
        holdView={laneHoldState(ops, target.taskId, target.agentId)}
        isSecond
      />
      <LaneCommandControl {...shared} isNarrow />
    </span>
  );
}
