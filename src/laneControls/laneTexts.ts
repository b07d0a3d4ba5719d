import { OPERATOR_TEXT_MAX } from "../../common/board/lanes.js";
import { sentenceText } from "../lib/errorTexts.js";

/** Texts beside the actions on a lane. */

export function queuedSteerNotesText(count: number): string | null {
  if (count < 1) return null;
  return `${count} STEER ${count === 1 ? "note" : "notes"} queued · required at next dispatch`;
}

const STAND_DOWN_REASON_MIN = 12;

/** Says what is wrong with the reason for a stand-down. Null if it is valid. */
export function standDownReasonError(text: string): string | null {
  const { length } = text.trim();
  if (length === 0) return "A stand-down requires a stated reason.";
  if (length < STAND_DOWN_REASON_MIN) {
    return `Give a reason someone can read later — at least ${STAND_DOWN_REASON_MIN} characters.`;
  }
  return length > OPERATOR_TEXT_MAX ? `Reason exceeds ${OPERATOR_TEXT_MAX} characters.` : null;
}

/** The signature that may follow an acceptance: in progress, or finished. */
type SigningStep = "signing" | { status: "recorded" } | { status: "not_signed"; reason: string };

export function signingStatusText(step: SigningStep | null): string | null {
  if (step === null) return null;
  if (step === "signing") return "Asking Ostrand's signing service to sign this acceptance…";
  return step.status === "recorded"
    ? "Ostrand's signing service signed this acceptance for your account, and the receipt is on the chain. Tasks that depend on this one can start."
    : `Not signed: ${sentenceText(step.reason)} Tasks that depend on this one stay held.`;
}
