import type { LaneAssignment } from "../../../common/board/lanes.js";
import type { OpsSnapshot } from "../../../common/board/opsSnapshot.js";
import type { PacketEventRequest } from "../../../common/board/packetEvents.js";
import type { LaneTarget } from "../../lanes/laneTarget.js";
import type { UncertainLaneCommand } from "../../lanes/uncertainCommand.js";
import { getTavrinBridge } from "../../lib/bridge.js";
import { dropSentDraft } from "../../lib/drafts.js";
import { sendAct } from "../../lib/sendAct.js";
import { type LaneAct, refusedText } from "./laneAct.js";
import { laneDrafts } from "./laneDrafts.js";

export type CommandIntent = "steer" | "reassign";

/** One command, from the moment its dialog opens. The text is stored separately, as a draft. */
export interface CommandDraft {
  intent: CommandIntent;
  /** Stays the same when the command is sent again, so that it is recorded only once. */
  requestId: string;
  /** The assignment that the operator saw. */
  assignment: LaneAssignment;
  /** The new agent. */
  toAgent: string | null;
}

/** A command that is being written or sent. */
export type OpenCommandPhase =
  | { kind: "draft"; draft: CommandDraft }
  | { kind: "submitting"; draft: CommandDraft }
  /** Nothing was recorded. The command can be sent again as it is. */
  | { kind: "refused"; draft: CommandDraft; message: string };

/** Undefined if there is no command. */
export type CommandPhase =
  | OpenCommandPhase
  /** Recorded, but not yet visible in the board's snapshot. */
  | {
      kind: "recorded";
      intent: CommandIntent;
      assignmentId: string;
      recordId?: string | undefined;
      warning?: string | undefined;
    }
  /** The answer was lost, so the record has to show whether the command arrived. */
  | { kind: "uncertain"; command: UncertainLaneCommand; draft: CommandDraft; written: string }
  /** The record can't show it either. */
  | {
      kind: "blocked";
      command: UncertainLaneCommand;
      draft: CommandDraft;
      written: string;
      reason: string;
    }
  /** The command didn't arrive. */
  | { kind: "unlocked"; draft: CommandDraft }
  /** The assignment that the operator saw has ended, so nothing was sent. */
  | { kind: "moved"; text: string };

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

export interface LaneCommand {
  boardFolderPath: string;
  identity: LaneTarget;
  draft: CommandDraft;
  /** The note or the reason as typed. */
  text: string;
  /** Where the draft of the text is stored. */
  written: string;
  /** The board's snapshot when the command was sent. */
  ops: OpsSnapshot | null;
}

/**
 * Records a note or a reassignment. If the answer is lost, the record is read to find out what
 * happened.
 */
export async function recordCommand(
  act: LaneAct<CommandPhase>,
  { boardFolderPath, identity, draft, text, written, ops }: LaneCommand,
): Promise<void> {
  const bridge = getTavrinBridge();
  if (!bridge || act.phase()?.kind === "submitting") return;
  const { intent, toAgent, requestId, assignment } = draft;
  const { assignmentId } = assignment;
  const { taskId, packetPath } = identity;
  act.set({ kind: "submitting", draft });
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
  const name = intent.toUpperCase();
  if (outcome.kind === "done" && outcome.answer.laneCommandRecorded === intent) {
    const { answer, warning } = outcome;
    const recordId = answer.laneCommandRecordId;
    dropSentDraft(laneDrafts[intent], written, text);
    act.finish({ kind: "recorded", intent, assignmentId, recordId, warning }, `${name} recorded.`);
    return;
  }
  if (outcome.kind !== "done" && outcome.code) {
    const message = refusedText(outcome);
    act.finish({ kind: "refused", draft, message }, message);
    return;
  }
  const message =
    outcome.kind === "done"
      ? `Main did not acknowledge the expected ${name} record.`
      : outcome.message;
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
  act.finish({ kind: "uncertain", command, draft, written }, uncertainText(command));
}

export function uncertainText({ intent, message }: UncertainLaneCommand): string {
  return `${intent.toUpperCase()} outcome uncertain: ${message} The chain record may already have landed. Refresh before retrying.`;
}
