/*
 * Shows at most one lane dialog for the whole window, taken from a shared store instead of from
 * the button that opened it. The kind of dialog decides between a form for holds and one for steer
 * and reassign; both get their draft text, sending state and closing from `useForm`. A submit
 * starts the recording with the act that belongs to the dialog's place, then waits for it, follows
 * the commands and refreshes the board. Since the forms read the live snapshot, their facts and
 * their submit button change while they are open.
 */
import { FULL_HUMAN_HOLD_LEVEL } from "../../common/board/lanes.js";
import type { OpsSnapshot } from "../../common/board/opsSnapshot.js";
import { laneOf } from "../../common/board/standing.js";
import { nameOnBoard } from "../agents/agentNames.js";
import { autonomyLevelLabel } from "../board/stateLabels.js";
import { useBoard } from "../board/useBoard.js";
import { Banner } from "../components/ui/Banner.js";
import { Field } from "../components/ui/Field.js";
import { SelectControl } from "../components/ui/SelectControl.js";
import { composingHolds, reassignTargets } from "../lanes/laneAssignments.js";
import { laneHoldState } from "../lanes/laneHold.js";
import { standingOnBoard } from "../lanes/standingOnBoard.js";
import { useDraft } from "../lib/drafts.js";
import { commandTexts, recordCommand } from "./acts/commandLane.js";
import { followCommands } from "./acts/followCommands.js";
import { holdModeOf, holdModes, recordHold } from "./acts/holdLane.js";
import { laneAct } from "./acts/laneActs.js";
import {
  type CommandDialog,
  changeDialog,
  closeDialog,
  type HoldDialog,
  type LaneDialog,
  useOpenDialog,
} from "./acts/laneDialog.js";
import { laneDrafts } from "./acts/laneDraftForms.js";
import { leftByReassign } from "./commandLimits.js";
import { LaneVerbDialog } from "./LaneVerbDialog.js";

/** Shows the dialog that the operator has opened for a lane, whatever becomes of its button. */
export function LaneDialogHost() {
  const dialog = useOpenDialog();
  const ops = useBoard(({ opsSnapshot }) => opsSnapshot);
  if (!dialog) return null;
  // The `assignment` key tells the two kinds apart. They are separate components, so going from
  // one kind to the other mounts a new form instead of reusing the state of the old one.
  return "assignment" in dialog ? (
    <CommandForm dialog={dialog} ops={ops} />
  ) : (
    <HoldForm dialog={dialog} ops={ops} />
  );
}

/**
 * The acts are looked up by `lane`, while a target calls the same value `laneId`. The key must
 * equal the one that the lane's controls use, or they would not see what was recorded here.
 */
const placeOf = ({ boardFolderPath, target: { taskId, laneId } }: LaneDialog) => ({
  boardFolderPath,
  taskId,
  lane: laneId,
});

/** What all of these dialogs have in common. */
function useForm(dialog: LaneDialog) {
  const { verb, written, problem, isSending = false, isOver } = dialog;
  const [text, setText] = useDraft(laneDrafts[verb], written);
  const refresh = useBoard((board) => board.refresh);
  // `canSend` covers what both forms need: text that isn't blank, and a dialog that isn't over.
  // Each form then narrows it further.
  return {
    closeLabel: `Cancel ${verb}`,
    text,
    onChangeText: setText,
    problem,
    isSending,
    canSend: text.trim() !== "" && !isOver,
    onClose: closeDialog,
    /** Reads the board after each attempt. */
    record: async (send: Promise<void>) => {
      // The caller has already started the send and passes its promise. Following and refreshing
      // wait for it, so the board that is read can contain the new record; a rejected send skips
      // both.
      await send;
      followCommands();
      await refresh();
    },
  };
}

/**
 * Worked out once when the module loads, as it depends on a constant alone.
 */
const level = autonomyLevelLabel(FULL_HUMAN_HOLD_LEVEL);

function HoldForm({ dialog, ops }: { dialog: HoldDialog; ops: OpsSnapshot | null }) {
  // `record` is taken out because the rest is spread as props onto `LaneVerbDialog`.
  const { record, ...form } = useForm(dialog);
  const { verb, target, isOver } = dialog;
  const { taskId, laneId, agentId } = target;
  const texts = holdModes[verb];
  // The hold is looked up by agent, and again at each render, so a hold that arrives while the
  // dialog is open appears in its banner.
  const view = laneHoldState(ops, taskId, agentId);
  // If the lane's record became unreadable or readable meanwhile, another action is needed.
  const isFitting = (verb === "repair") === (holdModeOf(view) === "repair");
  // The props after the spread win, so this `canSend` replaces the one from `useForm`. The two
  // sides of `isFitting` must agree: a repair dialog on a lane that needs repair fits, and so does
  // any other verb on a lane that doesn't. Only a mix of the two blocks the submit.
  return (
    <LaneVerbDialog
      {...form}
      canSend={form.canSend && isFitting}
      eyebrow={`Operator lane control${view.hold ? ` · ${level}` : ""}`}
      title={texts.title}
      description={`${texts.description} It does not stop or tear down the runner.`}
      facts={[
        ["TASK", taskId],
        ["LANE", laneId],
        ["AGENT", nameOnBoard(agentId, ops?.agents)],
        ["LEVEL", level],
      ]}
      fieldLabel="Typed operator reason"
      placeholder={texts.placeholder}
      help="Required. Stored verbatim on the tamper-evident event chain; this does not authenticate who typed it."
      submit={isOver ? "Refresh before retry" : texts.submit}
      onSubmit={() => void record(recordHold(laneAct("hold", placeOf(dialog)), dialog, form.text))}
    >
      {view.hold && (
        <Banner tone="pending" title="Current HOLD">
          <p>{view.hold.reason}</p>
          <p className="hint">
            position #{view.hold.chainPosition} · {view.hold.at}
          </p>
        </Banner>
      )}
    </LaneVerbDialog>
  );
}

function CommandForm({ dialog, ops }: { dialog: CommandDialog; ops: OpsSnapshot | null }) {
  const { record, ...form } = useForm(dialog);
  // Without a choice `toAgent` is null, which matches no target, so a reassign can't be sent until
  // an agent is picked.
  const { verb, target, assignment, toAgent = null } = dialog;
  const { taskId, laneId, agentId } = target;
  // The packet may be absent from the board, for example before it is loaded; the standing is then
  // worked out for `UNKNOWN`.
  const state = useBoard((board) => board.packetsById.get(taskId)?.state) ?? "UNKNOWN";
  const lane = laneOf(standingOnBoard({ ops, taskId, state, runs: null }), agentId);
  const texts = commandTexts[verb];
  const others = reassignTargets(ops, assignment);
  // True when another lane holds the same task. With claude and codex both on one task, a reassign
  // of claude's lane shows the hint on why some agents are absent. Without a snapshot it is
  // undefined and the hint stays away.
  const isShared = ops?.laneAssignments.some(
    (other) => other.taskId === taskId && other.laneId !== laneId,
  );
  const holds = composingHolds(ops, assignment);
  // Needs the lane's standing as well as a reassign, so a lane that the board doesn't know gives
  // no banner.
  const left = lane && verb === "reassign" ? leftByReassign(ops, taskId, lane) : null;
  return (
    <LaneVerbDialog
      {...form}
      canSend={form.canSend && (verb === "steer" || others.some(({ id }) => id === toAgent))}
      eyebrow={`Operator lane command · ${verb.toUpperCase()}`}
      title={texts.title}
      description={texts.description}
      facts={[
        ["TASK", taskId],
        ["LANE", laneId],
        ["ASSIGNEE", assignment.agent],
        ["ASSIGNMENT", assignment.assignmentId],
      ]}
      fieldLabel={texts.label}
      placeholder={texts.placeholder}
      help="Required. Stored verbatim on the tamper-evident event chain; filesystem access does not authenticate who typed it."
      submit={texts.submit}
      onSubmit={() =>
        void record(recordCommand(laneAct("command", placeOf(dialog)), dialog, form.text, ops))
      }
    >
      {left && (
        <Banner tone="pending">
          <p>{left}</p>
        </Banner>
      )}
      {holds.length > 0 && (
        <Banner tone="pending" title="HOLD composition">
          <p>{texts.heldNote}</p>
          {holds.map((hold) => (
            <p key={hold.laneId} className="hint">
              {hold.laneId} · {hold.level} · {hold.reason}
            </p>
          ))}
        </Banner>
      )}
      {verb === "reassign" && (
        <Field
          label="New configured assignee"
          hint={
            isShared &&
            "Agents that already have this task aren’t listed. Request changes from them instead."
          }
        >
          <SelectControl
            value={toAgent}
            placeholder="Choose an exact agent…"
            options={others.map(({ id, label }) => ({ value: id, name: label }))}
            onChange={(id) => changeDialog({ toAgent: id })}
          />
        </Field>
      )}
    </LaneVerbDialog>
  );
}
