/*
 * Draws one stand-down control for each armed lane of a task that has a review step, or for a
 * single lane if its id is given.
 */
import type { OpsSnapshot } from "../../common/board/opsSnapshot.js";
import { gauntletArming } from "../lanes/gauntletArming.js";
import { GauntletStandDownControl } from "./GauntletStandDownControl.js";

interface Props {
  ops: OpsSnapshot;
  boardFolderPath: string | null;
  taskId: string;
  packetPath: string;
  /** Default: all lanes of the task. */
  laneId?: string | undefined;
  onRefresh: () => void;
}

/** The adversarial reviews that a task's lanes have to pass. */
export function LaneReviews({ ops, taskId, laneId, boardFolderPath, ...rest }: Props) {
  // The controls need a real folder, so without a connected board nothing is drawn.
  if (!boardFolderPath) return null;
  // A view without a step, or of another lane, becomes false, which React draws as nothing.
  return gauntletArming(ops, taskId).map(
    (view) =>
      "step" in view &&
      (laneId === undefined || view.laneId === laneId) && (
        <GauntletStandDownControl
          key={view.laneId}
          offer={view}
          boardFolderPath={boardFolderPath}
          packetPath={rest.packetPath}
          onStoodDown={rest.onRefresh}
        />
      ),
  );
}
