/*
 * Sends a text to the hosted verifier and turns the claim counts it returns into a status, a label
 * and a sentence. `verifyReturn` does the request and reduces the answer to plain counts;
 * `claimVerdictView` then words them without any further request. Null is the link between the
 * two: it stands for a missing check and is shown as an error, not as a good result.
 */
import { isJsonObject, type JsonObject } from "../../../common/lib/json.js";
import { withoutSecrets } from "../../../common/lib/redaction.js";
import { EVIDENCE_SERVICE, nullOnFailure } from "../../board/evidenceService.js";
import { countNoun } from "../../lib/shortTexts.js";
import {
  type EMPTY_CLAIM_COUNTS,
  hostedVerifyClient,
  type VerificationStatus,
} from "./claimVerification.js";

/** What the hosted service found about the claims in a text. */
interface ClaimVerification {
  claims: Readonly<Record<keyof typeof EMPTY_CLAIM_COUNTS, number>>;
  /** Only the beginning of the text was checked. */
  truncated: boolean;
}

/** Null if there was no check, or no usable answer. */
export async function verifyReturn(
  said: { text: string; prompt?: string },
  service = EVIDENCE_SERVICE,
): Promise<ClaimVerification | null> {
  // Taken out of the client and called on their own, so these functions must not rely on `this`.
  const { isVerifyAvailable, verifyResponse } = hostedVerifyClient;
  // Secrets are removed from the text and the prompt before either is handed to the client.
  const { text, prompt } = withoutSecrets({ ...said, text: said.text.trim() });
  if (!isVerifyAvailable(service) || text === "") return null;
  return await nullOnFailure("[verify]", "verifyReturn", async () => {
    // An answer without a claims object counts as no answer. Reading it as zero claims would
    // wrongly say that there was nothing to check.
    const { overlay, truncated } = await verifyResponse(text, prompt ? { prompt } : {}, service);
    return isJsonObject(overlay.claims) ? { claims: countsOf(overlay.claims), truncated } : null;
  });
}

function countsOf(claims: JsonObject): ClaimVerification["claims"] {
  // Makes a usable number of whatever arrives: "3" gives 3, while a missing name, "abc" and -2 all
  // give 0.
  const count = (name: string) => Math.max(0, Number(claims[name]) || 0);
  return {
    total: count("total"),
    verified: count("verified"),
    contradicted: count("contradicted"),
    unverifiable: count("unverifiable"),
  };
}

interface VerificationView {
  status: VerificationStatus;
  label: string;
  detail: string;
}

/**
 * The result can only warn: the service finds invented facts, but can't prove that a text is right.
 */
export function claimVerdictView(verification: ClaimVerification | null): VerificationView {
  if (!verification) {
    return {
      status: "error",
      label: "not verified",
      detail: "The verifier did not complete — treat this output as unchecked.",
    };
  }
  const view = verdictOf(verification.claims);
  const note = " (Long output was truncated before checking.)";
  // The note is added whatever the verdict is, since even a good one covers only the beginning of
  // the text.
  return verification.truncated ? { ...view, detail: view.detail + note } : view;
}

/**
 * The order of the cases matters: a conflict outweighs everything else, then comes the case where
 * nothing was checked, then gaps, and only what passes all three is "clean".
 */
function verdictOf({
  total,
  verified,
  contradicted,
  unverifiable,
}: ClaimVerification["claims"]): VerificationView {
  // One contradicted claim is enough, however many were verified.
  if (contradicted > 0) {
    const conflicts = contradicted === 1 ? "conflicts" : "conflict";
    return {
      status: "refuted",
      label: `${contradicted} ${conflicts} with evidence`,
      detail: `${countNoun(contradicted, "claim")} ${conflicts} with evidence from the sources checked — do not rely on this without checking.`,
    };
  }
  if (verified === 0 && unverifiable === 0) {
    return total === 0
      ? {
          status: "opinion",
          label: "no factual claims",
          detail: "Nothing checkable to verify in this output.",
        }
      : {
          status: "opinion",
          label: "nothing checked",
          detail: `No claims were checked against a source — the ${total} extracted ${total === 1 ? "claim" : "claims"} were opinions, recommendations, or other non-checkable types. Treat this output as unverified.`,
        };
  }
  // Contradicted claims needn't be subtracted, as there are none at this point. A total of 10 with
  // 6 verified and 1 unverifiable leaves 3. Counts that don't add up, such as 3 verified of 2,
  // give 0 and not -1.
  const unchecked = Math.max(0, total - verified - unverifiable);
  if (unverifiable > 0 || unchecked > 0) {
    // A reason that doesn't apply is `false` and gets filtered out, so the sentence has one or two
    // reasons, never none.
    const reasons = [
      unverifiable > 0 && `${unverifiable} could not be confirmed against a source`,
      unchecked > 0 &&
        `${unchecked} ${unchecked === 1 ? "was" : "were"} not checked or only partially confirmed (unchecked claim types, partial/stale results, or beyond the verifier's check limit)`,
    ].filter(Boolean);
    // With 6 of 10 verified and 1 unverifiable, the label is "1 not established"; with none
    // unverifiable, it is "6 of 10 checked".
    return {
      status: "flagged",
      label:
        unverifiable > 0 ? `${unverifiable} not established` : `${verified} of ${total} checked`,
      detail: `${verified} of ${total} claims confirmed; ${reasons.join("; ")} — review before relying on this.`,
    };
  }
  // Here at least one claim was verified, and none is contradicted, unverifiable or left over.
  const checked = verified === 1 ? "claim was" : "claims were";
  return {
    status: "clean",
    label: "Supported — checked against sources",
    detail: `${verified} factual ${checked} checked against sources and supported by them; none conflict with them. (Checks catch fabricated citations and checkable facts; they are not a guarantee the output is correct.)`,
  };
}
