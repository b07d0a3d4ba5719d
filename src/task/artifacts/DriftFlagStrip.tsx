/*
 * Lists findings as banners, up to a limit, and lets each be dismissed. The dismissed keys are the
 * only state: each render filters the given flags by them and then cuts the list, so a dismissal
 * lets a waiting finding move up. `RaisedFlag` only displays its finding and reports the click.
 */
import { X } from "lucide-react";
import { useState } from "react";
import { Banner } from "../../components/ui/Banner.js";
import { Button } from "../../components/ui/Button.js";
import type { DriftFlag } from "../../drift/textCheck/decisionDrift.js";
import {
  DRIFT_FLAG_LIMIT,
  driftFlagKey,
  driftFlagSourceLabels,
} from "../../drift/textCheck/driftFlags.js";
import { DriftSides } from "../../drift/textCheck/LocalCheckResult.js";
import { SignatureCheck } from "../decisions/SignatureCheck.js";

/**
 * Typed by the source, so a new source without a heading doesn't compile.
 */
const HEADINGS: Readonly<Record<DriftFlag["source"], string>> = {
  deterministic: "may go against a decision — local check",
  "automated-comparison": "contradicts a decision — referee",
};

/**
 * Shows the decisions that a return seems to go against. Neither the findings nor their dismissal
 * are stored.
 */
export function DriftFlagStrip({ flags }: { flags: readonly DriftFlag[] }) {
  // Holds keys and not flags, so a dismissal still applies when the parent passes new objects for
  // the same findings.
  const [dismissed, setDismissed] = useState<ReadonlySet<string>>(new Set());
  // Filtering has to come before the cut. With a limit of three and the flags 1 to 4, dismissing 1
  // shows 2, 3 and 4; cutting first would leave only 2 and 3.
  const left = flags.filter((flag) => !dismissed.has(driftFlagKey(flag)));
  return left.slice(0, DRIFT_FLAG_LIMIT).map((flag) => {
    const key = driftFlagKey(flag);
    // A new set is needed, since React skips the update if it gets the same object back.
    const dismiss = () => setDismissed(new Set([...dismissed, key]));
    return <RaisedFlag key={key} flag={flag} onDismiss={dismiss} />;
  });
}

function RaisedFlag({ flag, onDismiss }: { flag: DriftFlag; onDismiss: () => void }) {
  // `verifyUrl` may be missing, and then the banner offers no signature check.
  const { source, explanation, recordedAt, evidence, verifyUrl } = flag;
  return (
    <Banner
      tone="pending"
      title={<span className="pending">{HEADINGS[source]}</span>}
      action={
        <Button
          kind="quiet"
          small
          icon={X}
          title="Dismiss this advisory flag"
          aria-label="Dismiss"
          onClick={onDismiss}
        />
      }
    >
      <div className="stack">
        <p className="hint">{driftFlagSourceLabels[source]}</p>
        <p>{explanation}</p>
        <DriftSides {...evidence} />
        <p className="hint">Decision recorded {recordedAt}</p>
        {verifyUrl && (
          <p className="hint">
            <SignatureCheck
              verifyUrl={verifyUrl}
              act="Signed platform record — verify"
              waiting="Checking the signature against the public endpoint…"
            />
          </p>
        )}
      </div>
    </Banner>
  );
}
