/*
 * Shows a decision with the facts of its record and a status that depends on a signature check
 * made while it is open. The check's state comes from `useSignatureCheck` and is used twice:
 * `receiptStatus` derives the chip from it, and `CheckLine` shows its progress, its outcome and
 * the button. The component itself never starts a check.
 */
import { Chip } from "../../components/ui/Chip.js";
import { Facts } from "../../components/ui/Facts.js";
import { LinkButton } from "../../components/ui/LinkButton.js";
import { Measured } from "../../components/ui/Measured.js";
import { Quote } from "../../components/ui/Quote.js";
import type { DecisionProof } from "../../project/projectRecord.js";
import { hasPolicyDetails, receiptStatus } from "../decisions/receipts.js";
import {
  invalidSignatureText,
  type SignatureCheckState,
  useSignatureCheck,
} from "../decisions/SignatureCheck.js";
import "./artifacts.css";

/** Shows how well a signed record supports a decision. Pass the record's task as `key`. */
export function DecisionReceipt({ proof }: { proof: DecisionProof }) {
  const { decisionText, recordedAt, taskNumber, verifyUrl, policy } = proof;
  const signature = useSignatureCheck(verifyUrl);
  // Only a finished, valid check passes `true`. During a new check, or after an invalid or failed
  // one, the receipt falls back to what the proof alone supports.
  const status = receiptStatus(proof, signature.status?.kind === "valid");
  return (
    <section className="signed-receipt stack">
      <h2 className="line">
        Decision receipt
        <Chip tone={status.kind === "verified" ? "verified" : undefined}>{status.label}</Chip>
      </h2>
      {status.kind === "recorded" && <p className="hint">{status.note}</p>}
      <Quote>{decisionText}</Quote>
      <Facts
        facts={[
          ["Recorded", [recordedAt, taskNumber].filter(Boolean).join(" · ")],
          ["Public verify URL", verifyUrl && <Measured>{verifyUrl}</Measured>],
          ["Harlune decision", hasPolicyDetails(policy) ? policyText(policy) : null],
        ]}
      />
      {verifyUrl && <CheckLine {...signature} />}
    </section>
  );
}

/**
 * Joins the parts that are present. Whether it was allowed is always said: with `policyName` "p",
 * no rule, `allowed` true and `rationale` "r", the text is "policy p · allowed · r". Callers ask
 * `hasPolicyDetails` first, because a policy with no details would still read "not allowed".
 */
function policyText({ policyName, ruleId, allowed, rationale }: DecisionProof["policy"]): string {
  return [
    policyName && `policy ${policyName}`,
    ruleId && `rule ${ruleId}`,
    allowed ? "allowed" : "not allowed",
    rationale,
  ]
    .filter(Boolean)
    .join(" · ");
}

function CheckLine({ status, check }: SignatureCheckState) {
  // Without a function to call there is nothing to offer, so not even a status is shown.
  if (!check) return null;
  if (!status) return <LinkButton onClick={check}>Verify</LinkButton>;
  // Returns without a button, so no second check can be started from here meanwhile.
  if (status.kind === "checking") {
    return <p role="status">Checking the signature against the public endpoint…</p>;
  }
  // The check has ended, in one of three ways. Each of them leaves the button, so a failed request
  // can be tried again.
  return (
    <p className="line">
      {status.kind === "valid" && (
        <span className="verified">✓ Verified just now · {status.reason}</span>
      )}
      {status.kind === "invalid" && <span className="alarm">{invalidSignatureText(status)}</span>}
      {status.kind === "error" && (
        <span className="pending" title={status.message}>
          Verify unavailable — record stays bound
        </span>
      )}
      <LinkButton onClick={check}>Re-verify</LinkButton>
    </p>
  );
}
