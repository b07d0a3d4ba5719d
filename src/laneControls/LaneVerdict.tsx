import type { OpsSnapshot } from "../../common/board/opsSnapshot.js";
import { isReviewDue } from "../lanes/gauntletArming.js";
import { laneHoldState } from "../lanes/laneHold.js";
import type { LaneTarget } from "../lanes/laneTarget.js";
import { returnStep } from "../lanes/returnStep.js";
import { laneVerifyRecord } from "../lanes/verifyState.js";
import { type LaneActName, useLaneActsOfTask } from "./acts/laneActs.js";
import { LaneAcceptControl } from "./LaneAcceptControl.js";
import { LaneRequestChangesControl } from "./LaneRequestChangesControl.js";

export type ReviewVerdict = "accepted" | "accepted_with_override" | "changes_requested";

export const isVerdict = (name: LaneActName) => name === "accept" || name === "changes";

interface Props {
  ops: OpsSnapshot;
  boardFolderPath: string | null;
  target: LaneTarget;
  /** The task's State allows a review. */
  reviewable: boolean;
  disabled?: boolean;
  onRefresh: () => void;
  onReviewed?: ((verdict: ReviewVerdict) => void) | undefined;
}

/** The operator's verdict on the lane's return. It stays on screen after it was given. */
export function LaneVerdict({ ops, boardFolderPath, reviewable, disabled, ...props }: Props) {
  const { taskId, agentId, laneId } = props.target;
  const acts = useLaneActsOfTask(boardFolderPath ?? "", taskId);
  const isTold = (act: LaneActName) =>
    acts.some(({ name, place }) => name === act && place.lane === laneId);
  const { state, pin } = laneVerifyRecord(ops, taskId, agentId);
  const target = pin?.packetPath ? { ...props.target, packetPath: pin.packetPath } : props.target;
  const lane = { boardFolderPath, target, workspacePath: pin?.workspacePath ?? null, disabled };
  const isHeld = laneHoldState(ops, taskId, agentId).kind === "held";
  const isUnderReview = isReviewDue(ops, taskId, laneId);
  const nextStep = isHeld ? null : returnStep(state);
  const tell = (verdict: ReviewVerdict) => {
    props.onRefresh();
    props.onReviewed?.(verdict);
  };
  const canAccept = reviewable || isTold("accept");
  const canSendBack = (reviewable && pin !== null) || isTold("changes");
  if (!canAccept && !canSendBack) return null;
  return (
    <div className="line">
      {canAccept && (
        <LaneAcceptControl
          {...lane}
          verifyState={state}
          isNext={nextStep === "accept" && !isUnderReview}
          isUnderReview={isUnderReview}
          onAccepted={(withOverride) => tell(withOverride ? "accepted_with_override" : "accepted")}
        />
      )}
      {canSendBack && (
        <LaneRequestChangesControl
          {...lane}
          isNext={nextStep === "changes"}
          onRequested={() => tell("changes_requested")}
        />
      )}
    </div>
  );
}
