/*
 * Sends the operator's reason for a hold, its release or a repair over the bridge, and turns the
 * answer into dialog state and act progress. The kind of hold picks a mode, and the mode picks a
 * table entry with the wording, the action name and the check that recognises success. While the
 * request is out, the shared dialog is marked as sending. It closes only on a matching
 * acknowledgement; otherwise it stays open with a problem text.
 */
import { FULL_HUMAN_HOLD_LEVEL } from "../../../common/board/lanes.js";
import type { PacketEventResult } from "../../../common/board/packetEvents.js";
import type { LaneHoldView } from "../../lanes/laneHold.js";
import { getTavrinBridge } from "../../lib/bridge.js";
import { dropSentDraft } from "../../lib/drafts.js";
import { sendAct } from "../../lib/sendAct.js";
import { type LaneAct, refusedText } from "./actProgress.js";
import { changeDialog, closeDialog, type HoldDialog, type HoldMode } from "./laneDialog.js";
import { laneDrafts } from "./laneDraftForms.js";

/** An act that is recorded, but not yet visible in the board's snapshot. */
export interface HoldPhase {
  /**
   * `drop` in laneActs.ts counts this kind as under way and never removes it, so it lasts until
   * another phase or undefined is set for the same act.
   */
  kind: "recorded";
  mode: HoldMode;
  recordId?: string;
  warning?: string;
}

/**
 * Every kind other than the two named here falls through to "hold".
 */
export function holdModeOf({ kind }: LaneHoldView): HoldMode {
  if (kind === "unverifiable") return "repair";
  return kind === "held" ? "release" : "hold";
}

export const holdModes = {
  hold: {
    trigger: "HOLD",
    verdict: "Operator placed the lane on FULL_HUMAN HOLD.",
    action: "operator_hold",
    title: "Place this lane on HOLD?",
    description: "HOLD mints a reasoned chain record before dispatch and accept are refused.",
    placeholder: "Why must this lane stop before another operator act?",
    submit: "Record HOLD",
    isRecorded: (answer: PacketEventResult) => answer.laneControlRecorded === "hold",
  },
  release: {
    trigger: "RELEASE",
    verdict: "Operator released the lane from FULL_HUMAN HOLD.",
    action: "operator_release",
    title: "Release this lane?",
    description: "RELEASE mints a reasoned chain record before the lane can resume.",
    placeholder: "Why may this lane resume now?",
    submit: "Record RELEASE",
    isRecorded: (answer: PacketEventResult) => answer.laneControlRecorded === "release",
  },
  repair: {
    trigger: "REPAIR LANE CONTROL",
    verdict:
      "Operator repaired the lane-control schema fail-closed; implicated lanes remain on FULL_HUMAN HOLD.",
    action: "operator_repair_lane_control",
    title: "Repair lane-control integrity?",
    description:
      "REPAIR records an explicit checkpoint over the intact hash chain and recovers every implicated lane as HELD. It never releases a lane; each recovered hold still requires a typed RELEASE.",
    placeholder: "Why is this schema repair authorized, and what incident was adjudicated?",
    submit: "Record fail-closed REPAIR",
    // Hold and release share one answer field and differ by its value, while a repair has its own
    // flag, so each mode needs its own check.
    isRecorded: (answer: PacketEventResult) => answer.laneControlRepairRecorded === true,
  },
} as const;

/** Records a hold, its release or a repair. The dialog stays open unless the answer names the entry. */
export async function recordHold(
  act: LaneAct<HoldPhase>,
  dialog: HoldDialog,
  reason: string,
): Promise<void> {
  const bridge = getTavrinBridge();
  // The test reads the object that was passed in, not the store, so the caller has to pass the
  // current dialog for a second click to be ignored.
  if (!bridge || dialog.isSending) return;
  changeDialog({ isSending: true, problem: "" });
  const { boardFolderPath, target, verb: mode, written } = dialog;
  const { packetPath: filePath, taskId, agentId } = target;
  const { action, verdict, isRecorded } = holdModes[mode];
  const outcome = await sendAct(() =>
    bridge.appendPacketEvent({
      ...{ boardFolderPath, filePath, taskId, agentId, action, verdict },
      operatorReason: reason,
      autonomyLevel: FULL_HUMAN_HOLD_LEVEL,
    }),
  );
  // A completed call isn't enough. If a release is answered with "hold" in `laneControlRecorded`,
  // this is false and the last branch reports that RELEASE wasn't acknowledged.
  if (outcome.kind === "done" && isRecorded(outcome.answer)) {
    const { answer, warning } = outcome;
    const recordId = answer.laneControlRecordId;
    dropSentDraft(laneDrafts[mode], written, reason);
    closeDialog();
    act.finish(
      {
        ...{ kind: "recorded", mode },
        ...(recordId && { recordId }),
        ...(warning !== undefined && { warning }),
      },
      `${mode.toUpperCase()} recorded.`,
    );
  } else if (outcome.kind !== "done" && outcome.code) {
    // A refusal with a code leaves `isOver` unset, so the operator can send again from the same
    // dialog.
    changeDialog({ isSending: false, problem: refusedText(outcome) });
  } else {
    const why =
      outcome.kind === "done"
        ? `Main did not acknowledge the expected ${mode.toUpperCase()} record.`
        : outcome.message;
    // Here the outcome is unknown, so `isOver` blocks a repeat that could record the same act
    // twice.
    changeDialog({ isSending: false, problem: `${why} ${mayHaveLanded}`, isOver: true });
  }
}

const mayHaveLanded =
  "Because main records first, the lane-control record may already have landed before packet annotation failed. Refresh the chain before retrying.";
