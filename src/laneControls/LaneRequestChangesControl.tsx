/*
 * Lets the operator ask for changes to a lane's work, from a button through a reason form to a
 * closing status. The phase of the lane's `changes` act, read through `useLaneAct`, decides what
 * is on screen: `draft` shows the form, `sent` the status, anything else the button. Submitting
 * hands `act` and the reason to `requestChanges`. If the phase becomes `recorded_only`, the same
 * button writes the instructions again with the reason kept in that phase.
 */
import { OPERATOR_TEXT_MAX } from "../../common/board/lanes.js";
import { Button } from "../components/ui/Button.js";
import type { LaneTarget } from "../lanes/laneTarget.js";
import { isWebShell } from "../lib/bridge.js";
import { askForChanges } from "./acts/askForChanges.js";
import { closeOtherForms, useLaneAct } from "./acts/laneActs.js";
import { laneDrafts } from "./acts/laneDraftForms.js";
import {
  changesSentText,
  isUnderWay,
  repeatInstructions,
  requestChanges,
} from "./acts/requestChanges.js";
import { ReasonForm } from "./ReasonForm.js";
import { StartRefusalNote } from "./StartRefusalNote.js";

interface Props {
  boardFolderPath: string | null;
  target: LaneTarget;
  /** The agent's isolated copy. */
  workspacePath: string | null;
  /** Words that the operator can send or edit. */
  proposal?: string | undefined;
  /** This is the next step for the work. */
  isNext?: boolean | undefined;
  disabled?: boolean | undefined;
  /**
   * Called when the request is on the record, even if the instructions couldn't be written. Reads the
   * board again.
   */
  onRequested: () => Promise<unknown>;
}

/** Sends returned work back to its agent, with a reason. */
export function LaneRequestChangesControl(props: Props) {
  const { boardFolderPath, target, workspacePath, disabled, onRequested } = props;
  const { taskId, agentId, laneId, packetPath } = target;
  // Built even without a board folder, because the hook below needs a place on every render.
  const place = { boardFolderPath: boardFolderPath ?? "", taskId, lane: laneId };
  // Must stay above the early returns: React needs the same hooks in the same order on every
  // render.
  const [phase, act] = useLaneAct("changes", place);
  if (isWebShell()) return null;

  // Replaces both button and form, so nothing more can be submitted here while the phase stays
  // `sent`.
  if (phase?.kind === "sent") {
    return (
      <div className="stack" role="status" data-testid="lane-changes" data-phase="sent">
        <p>{changesSentText(phase.isNewCopy)}</p>
        {phase.warning && <p className="pending">{phase.warning}</p>}
      </div>
    );
  }

  // Null without a board folder, which disables the button and the form. A null `workspacePath`
  // alone doesn't prevent a request.
  const request = boardFolderPath
    ? { boardFolderPath, packetPath, taskId, agentId, workspacePath }
    : null;
  const isBusy = isUnderWay(phase);
  // `needsNewCopy` is true only when the operator starts again from the refusal note; a plain
  // submit leaves it false. The result tells the form whether the request succeeded.
  const send = async (reason: string, needsNewCopy = false) => {
    const asked = request && { ...request, needsNewCopy };
    if (!asked || !(await requestChanges(act, asked, reason, onRequested))) return false;
    // Reached only after success, so a failed attempt leaves the lane's other forms open.
    closeOtherForms("changes", place);
    return true;
  };
  const press = () => {
    // The reason is already recorded here, so it is taken from the phase instead of being asked
    // for again.
    if (phase?.kind === "recorded_only") {
      if (request) void repeatInstructions(act, request, phase.reason, onRequested);
    } else {
      askForChanges(place);
    }
  };
  return (
    <div className="stack" data-testid="lane-changes" data-phase={phase?.kind ?? "idle"}>
      {phase?.kind === "draft" ? (
        <ReasonForm
          note="Your reason is saved to the record and written word for word into the agent's new task instructions. The record shows whether an entry was changed later; it does not show who clicked."
          question="What must change before this work is acceptable?"
          form={laneDrafts.changes}
          place={place}
          proposal={props.proposal}
          maxLength={OPERATOR_TEXT_MAX}
          submit="Request changes"
          disabled={disabled || !request}
          onSubmit={(reason) => send(reason)}
          onCancel={() => act.set(undefined)}
        >
          {(submit) =>
            phase.refusal &&
            boardFolderPath && (
              <StartRefusalNote
                refusal={phase.refusal}
                {...{ boardFolderPath, agentId }}
                onChange={(refusal) => act.set({ kind: "draft", ...(refusal && { refusal }) })}
                onStartAgain={submit && (() => submit((reason) => send(reason, true)))}
              />
            )
          }
        </ReasonForm>
      ) : (
        <div>
          <Button
            kind={props.isNext ? "primary" : "plain"}
            busy={isBusy}
            disabled={disabled || !request}
            title="Send this work back with a required reason. It is saved to the record and written into the agent's new task instructions."
            onClick={press}
          >
            {labelOf(phase?.kind)}
          </Button>
        </div>
      )}
      {phase?.kind === "recorded_only" && (
        <p className="pending" role="alert">
          {phase.text}
        </p>
      )}
      {phase?.kind === "error" && (
        <p className="alarm" role="alert">
          {phase.text}
        </p>
      )}
    </div>
  );
}

/**
 * A missing phase and `error` both fall through to "Request changes", so after a failure the
 * button offers a new attempt.
 */
function labelOf(phase: string | undefined): string {
  if (phase === "submitting") return "Recording…";
  if (phase === "redispatching") return "Writing new instructions…";
  return phase === "recorded_only" ? "Write the instructions again" : "Request changes";
}
