/*
 * Words the state of an acceptance's signature for the operator. Both outcomes also say what
 * becomes of the tasks that depend on this one.
 */
import { sentenceText } from "../lib/errorTexts.js";

/** The signature that may follow an acceptance: in progress, or finished. */
type SigningStep = "signing" | { status: "recorded" } | { status: "not_signed"; reason: string };

export function signingStatusText(step: SigningStep | null): string | null {
  if (step === null) return null;
  if (step === "signing") return "Asking Ostrand's signing service to sign this acceptance…";
  // The reason goes through `sentenceText` because another sentence follows it.
  return step.status === "recorded"
    ? "Ostrand's signing service signed this acceptance for your account, and the receipt is on the chain. Tasks that depend on this one can start."
    : `Not signed: ${sentenceText(step.reason)} Tasks that depend on this one stay held.`;
}
