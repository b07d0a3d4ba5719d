/*
 * Sends a steering note or a reassignment from the open dialog and sorts the answer into one of
 * three ends. A refusal with a code keeps the dialog open, an acknowledged record becomes
 * "recorded", and everything else becomes "uncertain". The last two stay as the lane's phase until
 * followCommands.ts finds the command in a snapshot or settles that it can't. The request id and
 * the assignment id go along from the dialog to the phase, so that the command can be recognized
 * later.
 */
import type { OpsSnapshot } from "../../../common/board/opsSnapshot.js";
import type { PacketEventRequest } from "../../../common/board/packetEvents.js";
import type { UncertainLaneCommand } from "../../lanes/uncertainCommand.js";
import { getTavrinBridge } from "../../lib/bridge.js";
import { dropSentDraft } from "../../lib/drafts.js";
import { sendAct } from "../../lib/sendAct.js";
import { type LaneAct, refusedText } from "./actProgress.js";
import { type CommandDialog, type CommandIntent, changeDialog, closeDialog } from "./laneDialog.js";
import { laneDrafts } from "./laneDraftForms.js";

/** Undefined if there is no command, or its dialog is still open. */
export type CommandPhase =
  /** Recorded, but not yet visible in the board's snapshot. */
  | {
      kind: "recorded";
      intent: CommandIntent;
      /**
       * The assignment that the command was meant for. A reassignment also counts as shown once
       * the lane's current assignment has another id.
       */
      assignmentId: string;
      /**
       * Compared with the ids in later snapshots; a match clears this phase.
       */
      recordId?: string | undefined;
      warning?: string | undefined;
    }
  /** The answer was lost, so the record has to show whether the command arrived. */
  | { kind: "uncertain"; command: UncertainLaneCommand; written: string }
  /** The record can't show it either. */
  | { kind: "blocked"; command: UncertainLaneCommand; written: string; reason: string }
  /** The command didn't arrive. */
  | { kind: "unlocked"; command: UncertainLaneCommand };

/**
 * The keys are the intents, so the dialog's verb picks the texts and the action. answerAgent sends
 * the steer action and verdict too, so a change to them also alters how answers are recorded.
 */
export const commandTexts = {
  steer: {
    title: "Attach a steering note?",
    description:
      "STEER records the note now and makes it required content in this lane's next dispatch. There is no live-session injection in v1.",
    label: "Required steering note",
    placeholder: "What must the assigned agent receive at the next dispatch boundary?",
    submit: "Record STEER",
    heldNote:
      "This lane is HELD. The note stays queued and is delivered only after RELEASE reaches the next dispatch boundary.",
    action: "operator_steer",
    verdict: "Operator attached required steering content for the next dispatch boundary.",
  },
  reassign: {
    title: "Reassign this lane?",
    description:
      "REASSIGN mints the chain record before the projected assignee changes. It takes effect at the next dispatch boundary; any in-flight process continues.",
    label: "Typed operator reason",
    placeholder: "Why must this lane move to another configured agent?",
    submit: "Record REASSIGN",
    heldNote:
      "This lane is HELD. Reassignment composes with the brake: HOLD remains in force until a typed RELEASE is recorded.",
    action: "operator_reassign",
    verdict:
      "Operator reassigned the lane at the next dispatch boundary; in-flight work continues.",
  },
} as const;

/**
 * Records a note or a reassignment. If the answer is lost, the record is read to find out what
 * happened. `ops` is the board's snapshot when the command is sent.
 */
export async function recordCommand(
  act: LaneAct<CommandPhase>,
  dialog: CommandDialog,
  text: string,
  ops: OpsSnapshot | null,
): Promise<void> {
  const bridge = getTavrinBridge();
  // Stops a second press while the first is being sent. It looks at the dialog passed in, so
  // callers must pass its current state.
  if (!bridge || dialog.isSending) return;
  changeDialog({ isSending: true, problem: "" });
  const { boardFolderPath, target, written, verb: intent } = dialog;
  const { toAgent, requestId, assignment } = dialog;
  const { assignmentId } = assignment;
  const { taskId, packetPath } = target;
  // The agent here is the one that holds the lane now; the new one goes only into reassignToAgent.
  // The text is sent as steeringNote for a steer and as operatorReason for a reassignment.
  const request: PacketEventRequest = {
    boardFolderPath,
    filePath: packetPath,
    taskId,
    action: commandTexts[intent].action,
    verdict: commandTexts[intent].verdict,
    agentId: assignment.agent,
    laneCommandAssignmentId: assignmentId,
    laneCommandRequestId: requestId,
    ...(intent === "steer"
      ? { steeringNote: text }
      : { operatorReason: text, ...(toAgent && { reassignToAgent: toAgent }) }),
  };
  const outcome = await sendAct(() => bridge.appendPacketEvent(request));
  // A code guarantees that nothing was recorded, so the dialog stays open with its problem and the
  // operator can press again.
  if (outcome.kind !== "done" && outcome.code) {
    changeDialog({ isSending: false, problem: refusedText(outcome) });
    return;
  }
  // From here on the phase tells the result, and a phase exists only once the dialog is closed.
  closeDialog();
  const name = intent.toUpperCase();
  // An answer alone isn't enough: if it doesn't name this intent as recorded, the command is
  // treated as uncertain.
  if (outcome.kind === "done" && outcome.answer.laneCommandRecorded === intent) {
    const { answer, warning } = outcome;
    const recordId = answer.laneCommandRecordId;
    dropSentDraft(laneDrafts[intent], written, text);
    act.finish({ kind: "recorded", intent, assignmentId, recordId, warning }, `${name} recorded.`);
    return;
  }
  const message =
    outcome.kind === "done"
      ? `Main did not acknowledge the expected ${name} record.`
      : outcome.message;
  // Holds what is needed to look for the command later or to try it again. The chain head is the
  // one from before sending, so a later snapshot can show whether the record has grown since.
  const command: UncertainLaneCommand = {
    message,
    intent,
    requestId,
    taskId,
    packetPath,
    assignmentId,
    operatorText: text,
    ...(intent === "reassign" && toAgent && { reassignToAgent: toAgent }),
    ...(ops?.chainHeadHash && { chainHeadHash: ops.chainHeadHash }),
    ...(ops?.chainHeadPosition && { chainHeadPosition: ops.chainHeadPosition }),
    refreshed: false,
  };
  // The draft isn't dropped here. Its place travels along in written, and findUncertain drops it
  // once the command proves to have landed.
  act.finish({ kind: "uncertain", command, written }, uncertainText(command));
}

/**
 * The message is put in as it is, so it should be a whole sentence: a steer with "Timed out."
 * begins "STEER outcome uncertain: Timed out. The chain record".
 */
export function uncertainText({ intent, message }: UncertainLaneCommand): string {
  return `${intent.toUpperCase()} outcome uncertain: ${message} The chain record may already have landed. Refresh before retrying.`;
}

/**
 * Null for zero or less, so that no empty notice is shown.
 */
export function queuedSteerNotesText(count: number): string | null {
  if (count < 1) return null;
  return `${count} STEER ${count === 1 ? "note" : "notes"} queued · required at next dispatch`;
}
