/*
 * Records that the operator waives a required review, and checks his reason before anything is
 * sent. The act moves from draft to submitting, and closes only when the write is confirmed by a
 * receipt. Every failure after the first check leads back to the draft with the problem shown, so
 * the form stays open for another try.
 */
import { OPERATOR_TEXT_MAX } from "../../../common/board/lanes.js";
import type { GauntletArmingView } from "../../lanes/gauntletArming.js";
import { getTavrinBridge } from "../../lib/bridge.js";
import { sendAct } from "../../lib/sendAct.js";
import type { LaneAct } from "./actProgress.js";

/** Undefined if the form is closed. */
export type StandDownPhase = { kind: "draft"; problem?: string } | { kind: "submitting" };

/**
 * Only an offered stand-down carries the dispatch and the adversary that the event names.
 */
export type StandDownOffer = Extract<GauntletArmingView, { kind: "offered" }>;

/**
 * Waives the review that a dispatch required. Only the operator can do this, and he must give a
 * reason. Returns whether it was recorded.
 */
export async function standDown(
  act: LaneAct<StandDownPhase>,
  offer: StandDownOffer,
  {
    boardFolderPath,
    packetPath,
    reason,
  }: { boardFolderPath: string; packetPath: string; reason: string },
  onStoodDown: (recordId: string) => void,
): Promise<boolean> {
  // A closed form and a request under way both stop here, so one draft can't be sent twice.
  if (act.phase()?.kind !== "draft") return false;
  const fail = (problem: string) => {
    act.finish({ kind: "draft", problem }, problem);
    return false;
  };
  const reasonError = standDownReasonError(reason);
  if (reasonError) return fail(reasonError);
  const bridge = getTavrinBridge();
  if (!bridge) return fail("Ostrand bridge unavailable — nothing was recorded.");

  // Set only after the checks, with no wait in between, so a second call finds the phase changed.
  act.set({ kind: "submitting" });
  const { taskId, agent, armedDispatchId, adversary } = offer;
  const outcome = await sendAct(() =>
    bridge.appendPacketEvent({
      boardFolderPath,
      filePath: packetPath,
      taskId,
      action: "gauntlet_stand_down",
      verdict: `Operator stood down adversarial review armed by ${armedDispatchId} (adversary ${adversary}).`,
      agentId: agent,
      operatorReason: reason,
    }),
  );
  if (outcome.kind !== "done") return fail(outcome.message || "Unknown error.");
  // A successful write isn't enough: the answer must say that a stand-down was recorded.
  if (outcome.answer.gauntletRecorded !== "stand_down") {
    return fail(
      "The write returned without a stand-down receipt. Nothing was recorded — re-read the lane before trying again.",
    );
  }
  act.finish(undefined, outcome.warning ?? "the adversarial review was stood down.");
  // Runs after the form is closed. The id is an empty string if the answer names none.
  onStoodDown(outcome.answer.gauntletRecordId ?? "");
  return true;
}

const STAND_DOWN_REASON_MIN = 12;

/** Says what is wrong with the reason for a stand-down. Null if it is valid. */
export function standDownReasonError(text: string): string | null {
  // Spaces around the text don't count: 11 letters between two spaces are refused, 12 are
  // accepted.
  const { length } = text.trim();
  if (length === 0) return "A stand-down requires a stated reason.";
  if (length < STAND_DOWN_REASON_MIN) {
    return `Give a reason someone can read later — at least ${STAND_DOWN_REASON_MIN} characters.`;
  }
  return length > OPERATOR_TEXT_MAX ? `Reason exceeds ${OPERATOR_TEXT_MAX} characters.` : null;
}
