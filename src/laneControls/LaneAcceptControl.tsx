import { useEffect } from "react";
import { OVERRIDE_REASON_MAX } from "../../common/board/lanes.js";
import { Banner } from "../components/ui/Banner.js";
import { Button } from "../components/ui/Button.js";
import { LinkButton } from "../components/ui/LinkButton.js";
import type { LaneTarget } from "../lanes/laneTarget.js";
import { type MergeObstacle, mergeObstacles } from "../lanes/mergeObstacle.js";
import { shownCommitOf } from "../lanes/useLaneDiff.js";
import type { VerifyState } from "../lanes/verifyState.js";
import { isWebShell } from "../lib/bridge.js";
import { acceptedText, acceptLane, notVerified } from "./acts/acceptLane.js";
import { type BegunAct, closeOtherForms, dropFinishedActs, useLaneAct } from "./acts/laneActs.js";
import { laneDrafts } from "./acts/laneDraftForms.js";
import { showLaneReview } from "./GauntletStandDownControl.js";
import { ReasonForm } from "./ReasonForm.js";

interface Props {
  verifyState: VerifyState;
  boardFolderPath: string | null;
  target: LaneTarget;
  /** The agent's isolated copy. */
  workspacePath: string | null;
  /** This is the next step for the work. */
  isNext: boolean;
  /** It has to pass an adversarial review first. */
  isUnderReview: boolean;
  /** Why the work can't be merged as it is. */
  obstacle: MergeObstacle | undefined;
  disabled?: boolean | undefined;
  onAccepted: (withOverride: boolean) => void;
  /** The record or git knows more than the page does. */
  onRefused: () => void;
}

/**
 * Lets the operator accept one agent's work on a task. The main process decides whether that is
 * allowed; this component shows the result.
 */
export function LaneAcceptControl(props: Props) {
  const { verifyState, boardFolderPath, target, workspacePath, disabled, onAccepted } = props;
  const { obstacle } = props;
  const { taskId, agentId, laneId, packetPath } = target;
  const place = { boardFolderPath: boardFolderPath ?? "", taskId, lane: laneId };
  const [phase, act] = useLaneAct("accept", place);

  // The task was started or returned again, so the result on screen is about older work.
  const isOutdated =
    phase?.kind === "accepted" &&
    phase.verifyKind !== verifyState.kind &&
    (verifyState.kind === "stale" || verifyState.kind === "never_run");
  useEffect(() => {
    if (isOutdated) act.set(undefined);
  });

  if (isWebShell()) return null;
  if (phase?.kind === "accepted" && !isOutdated) {
    const { withOverride, warning } = phase;
    return (
      <div className="stack" role="status" data-testid="lane-accept" data-phase="accepted">
        <p className={withOverride ? "pending" : "verified"}>{acceptedText(withOverride)}</p>
        {warning && <p className="pending">{warning}</p>}
      </div>
    );
  }

  const isSubmitting = phase?.kind === "submitting";
  const canAccept = !disabled && boardFolderPath !== null && !isSubmitting;
  const isVerified = verifyState.kind === "passed";
  // No check can tell more about it, so that the operator's reason is all that is missing.
  const isReasonNext =
    !props.isUnderReview && (verifyState.kind === "no_exam" || obstacle === "onlyReport");
  const askForReason = () => act.set({ kind: "draft" });
  const hasDispatch = verifyState.kind !== "no_target" || verifyState.reason !== "no_dispatch";
  const accept = async (overrideReason?: string) => {
    if (!boardFolderPath) return false;
    const shownCommit = shownCommitOf(workspacePath);
    const request = {
      boardFolderPath,
      filePath: packetPath,
      taskId,
      agentId,
      // The dispatch in the record is the evidence, since it names the instructions and the copy.
      ...(hasDispatch && { evidenceCount: 1 }),
      ...(workspacePath && { workspacePath }),
      ...(shownCommit && { shownCommit }),
      ...(overrideReason && { overrideReason }),
    };
    const isAccepted = await acceptLane(act, request, verifyState.kind, onAccepted);
    if (isAccepted) {
      closeOtherForms("accept", place);
      // An earlier accept of another agent's work has ended.
      const isOther = (other: BegunAct) => other.name === "accept" && other.place.lane !== laneId;
      dropFinishedActs(boardFolderPath, taskId, isOther);
    } else props.onRefused();
    return isAccepted;
  };
  return (
    <div className="stack" data-testid="lane-accept" data-phase={phase?.kind ?? "idle"}>
      {!(isReasonNext && phase?.kind === "draft") && (
        <div>
          <Button
            kind={props.isNext && isVerified && canAccept ? "primary" : "plain"}
            busy={isSubmitting}
            disabled={!canAccept}
            title={
              isVerified
                ? "Accept this return — its checks passed against the dispatch pin."
                : "Accept this return. The record will be checked; unverified work requires a recorded override."
            }
            onClick={() => (isReasonNext ? askForReason() : void accept())}
          >
            {isSubmitting ? "Accepting…" : "Accept"}
          </Button>
        </div>
      )}
      {phase?.kind === "refused" && (
        <Banner
          tone="pending"
          role="alert"
          action={
            <Button small onClick={askForReason}>
              Accept anyway…
            </Button>
          }
        >
          <p>
            {notVerified(phase)}
            {props.isUnderReview && (
              <>
                {" "}
                <LinkButton onClick={() => showLaneReview(laneId)}>Go to the review</LinkButton>
              </>
            )}
          </p>
        </Banner>
      )}
      {phase?.kind === "draft" && (
        <ReasonForm
          tone="pending"
          note="Accepting unverified work records your reason on the event chain (tamper-evident sequence — it does not authenticate who clicked)."
          question="Why is this acceptable without verified checks?"
          form={laneDrafts.acceptOverride}
          place={place}
          proposal={obstacle && mergeObstacles[obstacle].acceptReason}
          maxLength={OVERRIDE_REASON_MAX}
          submit="Accept with recorded override"
          disabled={!canAccept}
          onSubmit={accept}
          onCancel={() => act.set(undefined)}
        />
      )}
      {phase?.kind === "error" && (
        <p className="alarm" role="alert">
          {phase.text}
        </p>
      )}
    </div>
  );
}
