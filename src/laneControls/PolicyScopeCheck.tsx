/*
 * Lets the operator check on demand which files an agent touched and whether the scope policy
 * allows them. A press sends the copy's path over the bridge, and the answer is kept in the
 * component's state until the next check replaces it. A policy result goes to Outcome, a failed
 * call becomes an alert.
 */
import { useState } from "react";
import type { PolicyOutcome } from "../../common/verify/scopePolicy.js";
import { Banner } from "../components/ui/Banner.js";
import { Button } from "../components/ui/Button.js";
import { getTavrinBridge } from "../lib/bridge.js";
import { type ActOutcome, sendAct } from "../lib/sendAct.js";
import { countNoun } from "../lib/shortTexts.js";

interface Props {
  boardFolderPath: string;
  taskId: string;
  /** The agent's isolated copy. */
  workspacePath: string | null;
  /**
   * Bars a new check, but leaves the last outcome on the page.
   */
  disabled?: boolean;
}

/**
 * Compares an agent's changes with the repository's scope policy. It only reports and blocks
 * nothing.
 */
export function PolicyScopeCheck({ boardFolderPath, taskId, workspacePath, disabled }: Props) {
  const [isChecking, setIsChecking] = useState(false);
  const [outcome, setOutcome] = useState<ActOutcome<PolicyOutcome> | null>(null);
  const bridge = getTavrinBridge();
  // Without a bridge or a copy there is nothing to ask, so not even the button appears. The hooks
  // stand above, as they must run on every render.
  if (!bridge || !workspacePath) return null;
  // The earlier outcome stays visible during the check and is replaced when the answer arrives.
  const check = async () => {
    setIsChecking(true);
    setOutcome(
      await sendAct(() => bridge.enforcePolicy({ boardFolderPath, taskId, workspacePath })),
    );
    setIsChecking(false);
  };
  return (
    <div className="stack">
      <Button
        small
        busy={isChecking}
        disabled={disabled}
        title="Read-only scope check: changed files + branch evaluated against the repo's committed .corvane/policy.json. Reports, never blocks — and writes nothing."
        onClick={check}
      >
        {isChecking ? "Checking what it touched…" : "What did it touch?"}
      </Button>
      {outcome?.kind === "done" && <Outcome outcome={outcome.answer} />}
      {outcome && outcome.kind !== "done" && (
        <p className="alarm" role="alert">
          Scope check failed: {outcome.message}
        </p>
      )}
    </div>
  );
}

/**
 * If there is an error, it takes the place of the text about a missing policy. Violations are
 * listed whenever the answer has some.
 */
function Outcome({ outcome }: { outcome: PolicyOutcome }) {
  const { policyPresent, allowed, violations, changedFileCount, branch, error } = outcome;
  // Without a policy, the changed files aren't counted.
  const where = policyPresent
    ? `${countNoun(changedFileCount, "changed file")} on ${branch}`
    : branch;
  // The missing policy is tested first: without one, nothing was evaluated, so "allowed" must not
  // turn the banner to "verified". With a policy, allowed false gives "tampered".
  const tone = !policyPresent ? "inert" : allowed ? "verified" : "tampered";
  return (
    <Banner tone={tone} title={`${where} · as of this check`}>
      {error && <p>{error}</p>}
      {!policyPresent && !error && (
        <p>
          No .corvane/policy.json committed — report only, nothing was evaluated. The full diff is
          on the Code tab.
        </p>
      )}
      {policyPresent && allowed && <p>Within the committed scope policy.</p>}
      {violations.map(({ kind, path, detail }) => (
        <p key={`${kind} ${path}`}>
          {[kind, path].filter(Boolean).join(" · ")} — {detail}
        </p>
      ))}
    </Banner>
  );
}
