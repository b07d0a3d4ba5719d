/*
 * Presents the hash and record count of a context proof and lets the operator have it checked
 * through the bridge. One state value drives the whole display: a click sets it to "verifying",
 * `askForProof` turns the answer or the failure into a result, and `Outcome` words that result. It
 * lives in the component, so it is lost on unmount.
 */
import { useState } from "react";
import type { ContextProof, ContextProofResult } from "../../../common/hosted/contextProof.js";
import { Chip } from "../../components/ui/Chip.js";
import { Facts } from "../../components/ui/Facts.js";
import { LinkButton } from "../../components/ui/LinkButton.js";
import { Measured } from "../../components/ui/Measured.js";
import { getBridge } from "../../lib/bridge.js";
import { plainErrorText } from "../../lib/errorTexts.js";
import { countNoun } from "../../lib/shortTexts.js";
import "./artifacts.css";

/**
 * Null until the first check, "verifying" during one, and afterwards the latest result, which may
 * itself be a failure.
 */
type Check = ContextProofResult | "verifying" | null;

/** Shows what an artifact was made from, and checks its signed record. The result isn't stored. */
export function ContextProofReceipt({ proof }: { proof: ContextProof }) {
  const [check, setCheck] = useState<Check>(null);
  // Two things must hold: `ok` says that the check was answered, `valid` what the answer was. A
  // result with `ok` true and `valid` false therefore keeps the neutral heading.
  const isIntact = check !== null && check !== "verifying" && check.ok && check.valid;

  async function verify(): Promise<void> {
    // This also takes the button away, so a second check can't start before the first one ends,
    // and an earlier "intact" disappears while the new answer is awaited.
    setCheck("verifying");
    setCheck(await askForProof(proof.verifyUrl));
  }
  return (
    <section className="signed-receipt stack">
      <h2 className="line">
        {isIntact ? "Signed record intact" : "Context-bound proof"}
        {isIntact && <Chip tone="verified">✓ intact</Chip>}
      </h2>
      <p className="muted">
        Cryptographically bound to the exact context that produced it. Public and credential-free —
        anyone can re-verify it, no login.
      </p>
      <Facts
        facts={[
          ["Bundle SHA-256", <Measured key="hash">{proof.bundleHash}</Measured>],
          ["Context", `${countNoun(proof.recordCount, "record")} bound`],
        ]}
      />
      <p className="line">
        {check === "verifying" ? (
          <span role="status">Verifying against the public endpoint…</span>
        ) : (
          <>
            {check && <Outcome check={check} />}
            <LinkButton onClick={() => void verify()}>
              {check ? "Re-verify" : "Verify proof"}
            </LinkButton>
          </>
        )}
      </p>
      {isIntact && (
        <p className="hint">
          The server's signed record of this binding is intact. It does not check this copy of the
          output, and it does not mean the work is correct.
        </p>
      )}
    </section>
  );
}

async function askForProof(verifyUrl: string): Promise<ContextProofResult> {
  // `as const` keeps `ok` as the literal `false`, which the result type needs to tell failures
  // from answers.
  const failed = (message: string) => ({ ok: false, error: "network", message }) as const;
  const bridge = getBridge();
  if (!bridge) return failed("Verify is unavailable — no desktop or web data bridge.");
  // A rejection becomes a result as well. Otherwise `verify` would stop before its second
  // `setCheck`, and the display would stay at "verifying".
  return await bridge
    .verifyContextProof(verifyUrl)
    .catch((error: unknown) => failed(plainErrorText(error)));
}

function Outcome({ check }: { check: ContextProofResult }) {
  // A check that couldn't be made says nothing about the record, so it is shown as pending and not
  // as an alarm.
  if (!check.ok) {
    return (
      <span className="pending" title={check.message}>
        Verify unavailable
      </span>
    );
  }
  const { valid, reason, signingKeyResolved } = check;
  if (!valid) return <span className="alarm">✗ {reason || "binding did not verify"}</span>;
  // The reason appears only if the key wasn't resolved: with `valid` true, `signingKeyResolved`
  // false and no reason, the text ends in "signature matches".
  return (
    <span className="verified">
      ✓ Signed record intact ·{" "}
      {signingKeyResolved ? "signing key resolved" : reason || "signature matches"}
    </span>
  );
}
