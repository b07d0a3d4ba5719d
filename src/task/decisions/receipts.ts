import { type JsonObject, textOrAbsent } from "../../../common/lib/json.js";
import { isWebShell, savedBoardFolderPath } from "../../lib/bridge.js";

/** Decides how much a decision's signed receipt may claim. */

type ReceiptStatus =
  | { kind: "verified"; label: string }
  | { kind: "bound"; label: string }
  | { kind: "recorded"; label: string; note: string };

/** The tick is shown only after a successful check in this view. */
export function receiptStatus(proof: { verifyUrl?: string }, checkedValid: boolean): ReceiptStatus {
  if (!proof.verifyUrl) {
    return {
      kind: "recorded",
      label: "recorded",
      note: "Platform ledger record — no signed proof row backs this receipt (signing did not complete at choose time).",
    };
  }
  return checkedValid
    ? { kind: "verified", label: "✓ verified just now" }
    : { kind: "bound", label: "bound" };
}

/** The id that the public check needs, taken from the receipt's address. */
export function injectionIdFromVerifyUrl(address: string | undefined): string | undefined {
  const id = /\/injections\/([^/?#]+)\/verify\/?(?:[?#].*)?$/s.exec(address ?? "")?.[1];
  try {
    return id && decodeURIComponent(id);
  } catch {
    return undefined;
  }
}

export type VerifyCheckStatus =
  | { kind: "valid"; reason: string }
  | { kind: "invalid"; problem: "tampered" | "unknown-key"; reason: string }
  | { kind: "error"; message: string };

/** The result of the public check of a signed record. `answer` is null if there was none. */
export function verifyCheckStatus(answer: JsonObject | null): VerifyCheckStatus {
  if (!answer) {
    const message = "The verify call did not complete — the record stays bound, not re-checked.";
    return { kind: "error", message };
  }
  const reason = textOrAbsent(answer.reason);
  if (answer.valid === true) return { kind: "valid", reason: reason || "signature holds" };
  return answer.signing_key_resolved === true
    ? {
        kind: "invalid",
        problem: "tampered",
        reason: reason || "signature does not match the recorded payload",
      }
    : {
        kind: "invalid",
        problem: "unknown-key",
        reason: reason || "signing key not in the verification registry",
      };
}

export function hasPolicyDetails(policy: {
  decisionId?: string | null;
  policyName?: string | null;
  ruleId?: string | null;
  rationale?: string | null;
}): boolean {
  return Boolean(policy.decisionId || policy.policyName || policy.ruleId || policy.rationale);
}

const DECISION_UNCONFIRMED_LABEL = "not confirmed yet — the thread shows whether it was recorded";

export function decisionRecordLabel(decision: {
  hasPlatformProof: boolean;
  /** Undefined until it is known. */
  isRecordedLocally: boolean | undefined;
  canRecordLocally: boolean;
  isPlatformConfigured: boolean;
}): string {
  if (decision.hasPlatformProof) return "decision recorded";
  if (decision.isRecordedLocally) return "decision recorded on this device";
  const isLocalOut = decision.isRecordedLocally === false || !decision.canRecordLocally;
  return isLocalOut && !decision.isPlatformConfigured ? "not recorded" : DECISION_UNCONFIRMED_LABEL;
}

/** Decisions are recorded on the open board, which only the desktop has. */
export function canRecordDecisionLocally(): boolean {
  return !isWebShell() && savedBoardFolderPath() !== null;
}
