/*
 * Offers the operator's two verdicts on a lane, to accept its work or to ask for changes, with
 * what he should know before he decides. The standing of the lane says which verdicts are
 * possible, and the acts begun on this page keep a control visible after its use. A verdict that
 * was given is first reported to the parent, and then the board is read again. The height of the
 * whole block is published as a CSS variable for the elements around it.
 */
import type { OpsSnapshot } from "../../common/board/opsSnapshot.js";
import {
  type LaneStanding,
  lacksCommit,
  laneOf,
  type TaskStanding,
} from "../../common/board/standing.js";
import { nameOnBoard } from "../agents/agentNames.js";
import { Quote } from "../components/ui/Quote.js";
import { isReviewDue } from "../lanes/gauntletArming.js";
import { pendingSteeringForLane } from "../lanes/laneAssignments.js";
import { latestLaneReturn } from "../lanes/laneRecords.js";
import type { LaneTarget } from "../lanes/laneTarget.js";
import { mergeObstacles } from "../lanes/mergeObstacle.js";
import { laneVerifyRecord, latestVerifyOfReturn, latestVerifyOnPin } from "../lanes/verifyState.js";
import { proposedChanges } from "./acts/askForChanges.js";
import {
  type LaneActName,
  phaseOn,
  useCurrentRefusals,
  useLaneActsOfTask,
} from "./acts/laneActs.js";
import { isMergeConflict } from "./acts/mergeLane.js";
import { LaneAcceptControl } from "./LaneAcceptControl.js";
import { LaneRequestChangesControl } from "./LaneRequestChangesControl.js";
import { useNextStep } from "./useNextStep.js";
import { verifyStateBanner } from "./verifyBanner.js";
import "./laneVerdict.css";

/**
 * What onReviewed is told. An accept is reported in two ways, depending on whether it needed an
 * override.
 */
export type ReviewVerdict = "accepted" | "accepted_with_override" | "changes_requested";

export const isVerdict = (name: LaneActName) => name === "accept" || name === "changes";

/** A return waits for the operator's verdict. Accepted work is sent back once a merge was refused. */
export function isJudgeable({ stage, acts }: LaneStanding): boolean {
  // Decided before the list of acts is looked at: accepted work that doesn't lack its commit isn't
  // judged again, even if requestChanges is listed.
  if (stage === "accepted") return lacksCommit({ stage, acts });
  return acts.includes("accept") || acts.includes("requestChanges");
}

interface Props {
  ops: OpsSnapshot;
  boardFolderPath: string | null;
  target: LaneTarget;
  standing: TaskStanding;
  disabled?: boolean;
  /** Given where a return is on screen. It is long, and hides how its checks went. */
  reviewedAgent?: string | null;
  onRefresh: () => Promise<unknown>;
  onReviewed?: ((verdict: ReviewVerdict) => void) | undefined;
}

/** The operator's verdict on the lane's return. It stays on screen after it was given. */
export function LaneVerdict({ ops, boardFolderPath, standing, disabled, ...props }: Props) {
  const { taskId, agentId, laneId } = props.target;
  const begun = useLaneActsOfTask(boardFolderPath ?? "", taskId);
  // Any phase counts, a failed one too, so a control doesn't disappear together with the message
  // about its own press.
  const isTold = (act: LaneActName) => phaseOn(begun, act, laneId) !== undefined;
  const { state, pin } = laneVerifyRecord(ops, taskId, agentId);
  // The path on the pin goes before the target's own, which is kept if there is no pin or the pin
  // has no path.
  const target = pin?.packetPath ? { ...props.target, packetPath: pin.packetPath } : props.target;
  // Shared by both controls, so that they act on the same target and workspace.
  const lane = { boardFolderPath, target, workspacePath: pin?.workspacePath ?? null, disabled };
  const isUnderReview = isReviewDue(ops, taskId, laneId);
  const own = laneOf(standing, agentId);
  const checkedAt = latestVerifyOnPin(ops, taskId, agentId)?.chainPosition;
  // These hooks, and useNextStep below, must stay above the early return, since React needs them
  // on each render, also when there is nothing to judge.
  const judged = { stage: own?.stage, isUnderReview, checkedAt };
  useCurrentRefusals(boardFolderPath ?? "", taskId, judged);
  // False if the agent has no lane in the standing. The check for undefined in it is also what
  // lets the code below read own without another one.
  const canJudge = own !== undefined && isJudgeable(own);
  const { next, obstacle } = useNextStep({ ops, boardFolderPath, taskId, lane: own });
  // The parent hears of the verdict before the refresh, which may change what is on screen. The
  // promise is returned so that the control for changes can wait for it.
  const tell = (verdict: ReviewVerdict) => {
    props.onReviewed?.(verdict);
    return props.onRefresh();
  };
  // After an accept the refreshed standing may no longer list that act. The phase begun here then
  // keeps the control, and what it says, in place.
  const canAccept = own?.acts.includes("accept") || isTold("accept");
  // Stricter than the line above: the lane must also be judgeable, which rules out accepted work
  // that has its commit.
  const canSendBack = (canJudge && own.acts.includes("requestChanges")) || isTold("changes");
  if (!canAccept && !canSendBack) return null;
  // What the agent has returned after the merge.
  const said =
    canJudge && own.stage === "merged" && latestLaneReturn(ops, taskId, agentId)?.verdict?.trim();
  // Beside a question of the agent, they stand there.
  const notes = canJudge && !own.awaitsAnswer ? pendingSteeringForLane(ops, props.target) : [];
  // Compared with undefined on purpose: null still means that a return is on screen. The line on
  // the checks also needs a lane at "returned" and a check of that very return.
  const isChecked =
    props.reviewedAgent !== undefined &&
    own?.stage === "returned" &&
    latestVerifyOfReturn(ops, taskId, agentId) !== undefined;
  return (
    <div className="lane-verdict" ref={tellHeight}>
      {said && <Quote claim>“{said}”</Quote>}
      {notes.length > 0 && (
        <div className="stack">
          <p className="pending">
            {nameOnBoard(agentId, ops.agents)} may have missed this, and gets it with its next run:
          </p>
          <div className="notes">
            {notes.map(({ id, note }) => (
              <Quote key={id}>“{note}”</Quote>
            ))}
          </div>
        </div>
      )}
      {canAccept && (
        <LaneAcceptControl
          {...lane}
          verifyState={state}
          isNext={next === "accept" && !isUnderReview}
          isUnderReview={isUnderReview}
          obstacle={obstacle}
          onRefused={props.onRefresh}
          onAccepted={(withOverride) =>
            void tell(withOverride ? "accepted_with_override" : "accepted")
          }
        />
      )}
      {canSendBack && (
        <LaneRequestChangesControl
          {...lane}
          isNext={own?.stage !== "merged" && next === "requestChanges"}
          proposal={proposedChanges({
            isConflict: isMergeConflict(phaseOn(begun, "merge", laneId)),
            obstacle,
            branch: pin?.branch,
            failedChecks: state.kind === "failed" ? state.summary : undefined,
          })}
          onRequested={() => tell("changes_requested")}
        />
      )}
      {isChecked && (
        <p className="checked muted">
          {verifyStateBanner(state).label}
          {obstacle && mergeObstacles[obstacle].said}
        </p>
      )}
    </div>
  );
}

/** Some pages keep it in sight together with the checks above it, which need its height for that. */
function tellHeight(verdict: HTMLElement | null) {
  // This function stands outside the component so that it stays the same between renders. React
  // would otherwise detach the ref and set up a new observer each time.
  if (!verdict) return;
  // The observer also reports once when it starts, so the first height needs no code of its own.
  // The variable is set on the parent because siblings of the block can inherit it from there, but
  // not from the block itself.
  const observer = new ResizeObserver(() => {
    verdict.parentElement?.style.setProperty("--verdict", `${verdict.offsetHeight}px`);
  });
  observer.observe(verdict);
  // React runs this when the block is removed, which ends the observation of an element that is no
  // longer on the page.
  return () => observer.disconnect();
}
