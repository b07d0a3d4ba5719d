/*
 * Shows where the adversarial review of an armed lane stands, with the button for its next step,
 * and lets the operator stand the review down with a reason. The control and its form use the same
 * "standDown" act for the same lane: setting a draft phase opens the form, clearing it closes the
 * form. The reason is kept apart from that as a draft. Another part of the screen can lead the
 * focus here through `showLaneReview`.
 */
import { Button } from "../components/ui/Button.js";
import { leadTo } from "../components/ui/layerFocus.js";
import { TextArea } from "../components/ui/TextInput.js";
import { toneClass } from "../components/ui/tone.js";
import { type ArmedLaneView, gauntletArmingText } from "../lanes/gauntletArming.js";
import { dropSentDraft, useDraft } from "../lib/drafts.js";
import { dropFinishedActs, useLaneAct } from "./acts/laneActs.js";
import { draftPlace, laneDrafts } from "./acts/laneDraftForms.js";
import { type StandDownOffer, standDown } from "./acts/standDown.js";
import { LaneReviewStep } from "./LaneReviewStep.js";

interface Props {
  offer: ArmedLaneView;
  boardFolderPath: string;
  packetPath: string;
  onStoodDown: (recordId: string) => void;
}

/** The adversarial review that a lane has to pass: its next step, or why it isn't needed any more. */
export function GauntletStandDownControl({ offer, ...rest }: Props) {
  // `rest` goes on to the form as it is, so the form works on the same board and packet as the
  // review step.
  const { boardFolderPath, packetPath, onStoodDown } = rest;
  const { taskId, laneId } = offer;
  // The form asks for this act by the same name and place. If the two came to differ, Cancel in
  // the form would no longer close it here.
  const [phase, act] = useLaneAct("standDown", { boardFolderPath, taskId, lane: laneId });
  const { text, tone } = gauntletArmingText(offer);
  return (
    <div className="stack" data-testid="stand-down" data-lane={laneId}>
      <p className={toneClass(tone)}>{text}</p>
      <LaneReviewStep
        lane={offer}
        boardFolderPath={boardFolderPath}
        packetPath={packetPath}
        onRecorded={() => {
          // A refusal to accept the work was about the step before.
          dropFinishedActs(boardFolderPath, taskId, ({ name }) => name === "accept");
          // Comes after the drop, so the old refusal is already gone when the caller hears of the
          // new record.
          onStoodDown("");
        }}
      >
        {offer.kind === "offered" && !phase && (
          <Button small onClick={() => act.set({ kind: "draft" })}>
            Stand down
          </Button>
        )}
      </LaneReviewStep>
      {offer.kind === "offered" && phase && <StandDownForm offer={offer} {...rest} />}
    </div>
  );
}

/** Leads to the next step of a lane's review. */
export function showLaneReview(laneId: string): void {
  // Relies on the `data-testid` and `data-lane` that the control puts on its outer element; a
  // change there has to be made here too.
  const step = `[data-testid=stand-down][data-lane="${laneId}"] button`;
  // Takes the first button inside the control. If the lane has no control on screen, or the
  // control has no button at the moment, the focus stays where it is.
  const button = document.querySelector<HTMLElement>(step);
  if (button) leadTo(button);
}

/**
 * Rendered only for an offer of the kind "offered" whose act has a phase. It shows which dispatch,
 * adversary and lane the record will name, and then asks for the reason.
 */
function StandDownForm({
  offer,
  boardFolderPath,
  packetPath,
  onStoodDown,
}: Omit<Props, "offer"> & { offer: StandDownOffer }) {
  const { taskId, laneId, armedDispatchId, adversary } = offer;
  const place = { boardFolderPath, taskId, lane: laneId };
  const [phase, act] = useLaneAct("standDown", place);
  // The text belongs to the lane, not to this form. Cancel clears the phase but not the draft.
  const [reason, setReason] = useDraft(laneDrafts.standDown, draftPlace(place));
  const isSending = phase?.kind === "submitting";
  const submit = async () => {
    // The draft is dropped only after the stand-down went through. After a failure the operator
    // finds his reason still in the field and can send it again.
    if (await standDown(act, offer, { boardFolderPath, packetPath, reason }, onStoodDown)) {
      dropSentDraft(laneDrafts.standDown, draftPlace(place), reason);
    }
  };

  return (
    <form
      className="stack"
      onSubmit={(event) => {
        // Otherwise the browser would submit the form itself and load the page anew.
        event.preventDefault();
        void submit();
      }}
    >
      <p>
        Standing down the adversarial review armed by dispatch <code>{armedDispatchId}</code>,
        adversary <code>{adversary}</code>, on lane <code>{laneId}</code>. This is recorded on the
        board's local, tamper-evident chain — a later change to an earlier entry stops lining up. It
        does not authenticate who typed this, and it is not proof against someone who can write the
        file.
      </p>
      <TextArea
        rows={3}
        aria-label="Why is adversarial review no longer required on this lane?"
        placeholder="Why is adversarial review no longer required on this lane?"
        value={reason}
        readOnly={isSending}
        onChange={({ target }) => setReason(target.value)}
      />
      {phase?.kind === "draft" && phase.problem && (
        <p className="alarm" role="alert">
          {phase.problem}
        </p>
      )}
      <p className="line">
        <Button small disabled={isSending} onClick={() => act.set(undefined)}>
          Cancel
        </Button>
        <Button small type="submit" busy={isSending}>
          {isSending ? "Recording…" : "Record stand-down"}
        </Button>
      </p>
    </form>
  );
}
