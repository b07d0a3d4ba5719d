import { FULL_HUMAN_HOLD_LEVEL } from "../../../common/board/lanes.js";
import type { PacketEventResult } from "../../../common/board/packetEvents.js";
import type { LaneHoldView } from "../../lanes/laneHold.js";
import type { LaneTarget } from "../../lanes/laneTarget.js";
import { getTavrinBridge } from "../../lib/bridge.js";
import { sendAct } from "../../lib/sendAct.js";
import { type LaneAct, refusedText } from "./laneAct.js";

/** What the operator can do with the lane's hold. Exactly one of these is possible at a time. */
export type HoldMode = "hold" | "release" | "repair";

/** Undefined if nothing is being written or sent. */
export type HoldPhase =
  /** The reason is stored separately, as a draft. */
  | { kind: "draft" }
  | { kind: "submitting" }
  /** Nothing was recorded, so it can be sent again as it is. */
  | { kind: "refused"; message: string }
  /** It may have been recorded anyway. */
  | { kind: "error"; message: string }
  /** The task has been given to another agent, so nothing was sent. */
  | { kind: "moved"; text: string }
  /** Recorded, but not yet visible in the board's snapshot. */
  | { kind: "recorded"; mode: HoldMode; recordId?: string; warning?: string };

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
    shownAs: "held",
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
    shownAs: "unheld",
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
    isRecorded: (answer: PacketEventResult) => answer.laneControlRepairRecorded === true,
    shownAs: "held",
  },
} as const;

/** Records a hold, its release or a repair. Returns true only if the answer names the new entry. */
export async function recordHold(
  act: LaneAct<HoldPhase>,
  boardFolderPath: string,
  { packetPath, taskId, agentId }: LaneTarget,
  { mode, reason }: { mode: HoldMode; reason: string },
): Promise<boolean> {
  const bridge = getTavrinBridge();
  if (!bridge || act.phase()?.kind === "submitting") return false;
  act.set({ kind: "submitting" });
  const { action, verdict, isRecorded } = holdModes[mode];
  const outcome = await sendAct(() =>
    bridge.appendPacketEvent({
      boardFolderPath,
      filePath: packetPath,
      taskId,
      agentId,
      action,
      verdict,
      operatorReason: reason,
      autonomyLevel: FULL_HUMAN_HOLD_LEVEL,
    }),
  );
  if (outcome.kind === "done" && isRecorded(outcome.answer)) {
    const { answer, warning } = outcome;
    const recordId = answer.laneControlRecordId;
    act.finish(
      {
        kind: "recorded",
        mode,
        ...(recordId && { recordId }),
        ...(warning !== undefined && { warning }),
      },
      `${mode.toUpperCase()} recorded.`,
    );
    return true;
  }
  if (outcome.kind !== "done" && outcome.code) {
    const message = refusedText(outcome);
    act.finish({ kind: "refused", message }, message);
    return false;
  }
  const why =
    outcome.kind === "done"
      ? `Main did not acknowledge the expected ${mode.toUpperCase()} record.`
      : outcome.message;
  const message = `${why} ${mayHaveLanded}`;
  act.finish({ kind: "error", message }, message);
  return false;
}

const mayHaveLanded =
  "Because main records first, the lane-control record may already have landed before packet annotation failed. Refresh the chain before retrying.";
