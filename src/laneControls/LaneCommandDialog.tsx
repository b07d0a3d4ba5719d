/*
 * Draws the form for one open steer or reassign command and records it. The typed text sits in a
 * draft store, while the chosen agent and the refused or submitting state sit in the phase that
 * `act` holds, so picking an agent or closing the dialog goes through `act.set`. Targets, holds
 * and the note on what a reassign leaves behind are worked out from the board snapshot at each
 * render. A submit hands text, draft and snapshot to `recordCommand`, and the board is read again
 * afterwards.
 */
import type { LaneAssignment } from "../../common/board/lanes.js";
import type { OpsSnapshot } from "../../common/board/opsSnapshot.js";
import type { LaneStanding } from "../../common/board/standing.js";
import { Banner } from "../components/ui/Banner.js";
import { Field } from "../components/ui/Field.js";
import { SelectControl } from "../components/ui/SelectControl.js";
import { composingHolds, reassignTargets } from "../lanes/laneAssignments.js";
import type { LaneTarget } from "../lanes/laneTarget.js";
import { useDraft } from "../lib/drafts.js";
import { writtenPlace } from "./acts/afterMove.js";
import {
  type CommandPhase,
  commandTexts,
  type OpenCommandPhase,
  recordCommand,
} from "./acts/commandLane.js";
import { followCommands } from "./acts/followCommands.js";
import type { LaneAct } from "./acts/laneAct.js";
import type { LanePlace } from "./acts/laneActs.js";
import { laneDrafts } from "./acts/laneDrafts.js";
import { leftByReassign } from "./commandLimits.js";
import { LaneVerbDialog } from "./LaneVerbDialog.js";

interface Props {
  act: LaneAct<CommandPhase>;
  phase: OpenCommandPhase;
  place: LanePlace;
  identity: LaneTarget;
  assignment: LaneAssignment;
  ops: OpsSnapshot | null;
  lane: LaneStanding | undefined;
  /** Called after each attempt, to read the board again. */
  onRefresh: () => void;
}

/** Asks for the note or the reason, and for the new agent, and records the command. */
export function LaneCommandDialog({
  act,
  phase,
  place,
  identity,
  assignment,
  ops,
  ...rest
}: Props) {
  const { draft } = phase;
  const { intent, toAgent } = draft;
  // The same `written` keys the text field and goes into `recordCommand`, so the text that is sent
  // and the text that is kept belong to one place.
  const written = writtenPlace(laneDrafts[intent], place, ops);
  const [text, setText] = useDraft(laneDrafts[intent], written);
  const texts = commandTexts[intent];
  const others = reassignTargets(ops, assignment);
  const holds = composingHolds(ops, assignment);
  // Null for a steer, and while the lane has no standing; the banner is then left out.
  const left =
    rest.lane && intent === "reassign" ? leftByReassign(ops, place.taskId, rest.lane) : null;
  // A steer names no agent. For a reassign the choice must still be among the present targets: if
  // codex was picked and a later snapshot no longer offers it, the submit button goes off although
  // the draft still names codex.
  const isReady = intent === "steer" || others.some(({ id }) => id === toAgent);
  // The command has to settle before the board is read, or the read could miss it. If
  // `recordCommand` rejects, neither `followCommands` nor the refresh runs.
  const submit = async () => {
    const { boardFolderPath } = place;
    await recordCommand(act, { boardFolderPath, identity, draft, text, written, ops });
    followCommands();
    rest.onRefresh();
  };
  // Blank text can't be sent, but the trimming is just for that test: `submit` passes the text on
  // as it was typed.
  return (
    <LaneVerbDialog
      eyebrow={`Operator lane command · ${intent.toUpperCase()}`}
      closeLabel={`Cancel ${intent}`}
      title={texts.title}
      description={texts.description}
      facts={[
        ["TASK", identity.taskId],
        ["LANE", identity.laneId],
        ["ASSIGNEE", assignment.agent],
        ["ASSIGNMENT", assignment.assignmentId],
      ]}
      fieldLabel={texts.label}
      placeholder={texts.placeholder}
      help="Required. Stored verbatim on the tamper-evident event chain; filesystem access does not authenticate who typed it."
      text={text}
      onChangeText={setText}
      problem={phase.kind === "refused" ? phase.message : undefined}
      isSending={phase.kind === "submitting"}
      canSend={text.trim() !== "" && isReady}
      submit={texts.submit}
      onSubmit={submit}
      onClose={() => act.set(undefined)}
    >
      {left && (
        <Banner tone="pending">
          <p>{left}</p>
        </Banner>
      )}
      {holds.length > 0 && (
        <Banner tone="pending" title="HOLD composition">
          <p>{texts.heldNote}</p>
          {holds.map(({ laneId, level, reason }) => (
            <p key={laneId} className="hint">
              {laneId} · {level} · {reason}
            </p>
          ))}
        </Banner>
      )}
      {intent === "reassign" && (
        <Field label="New configured assignee">
          <SelectControl
            value={toAgent}
            placeholder="Choose an exact agent…"
            options={others.map(({ id, label }) => ({ value: id, name: label }))}
            onChange={(id) => act.set({ kind: "draft", draft: { ...draft, toAgent: id } })}
          />
        </Field>
      )}
    </LaneVerbDialog>
  );
}
