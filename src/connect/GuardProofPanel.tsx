/*
 * Draws two findings, one above the other: how the guard is set up, and what it said about an
 * example. The hook `useGuardProof` holds the state and the actions, while `guardSetupTexts.ts`
 * turns each state into words and button flags. The components here decide only what to render
 * from those views, so wording changes belong there.
 */
import type { ReactNode } from "react";
import type { ProvisionReport } from "../../common/agents/connectStatus.js";
import type { TavrinBridge } from "../../common/bridge.js";
import type { GuardDryRunResult } from "../../common/guard/guardStatus.js";
import { Button } from "../components/ui/Button.js";
import { Disclosure } from "../components/ui/Disclosure.js";
import { Measured } from "../components/ui/Measured.js";
import { type Tone, toneClass } from "../components/ui/tone.js";
import { getTavrinBridge } from "../lib/bridge.js";
import {
  guardDryRunView,
  guardInstallView,
  guardLookFailedView,
  guardPanelOptions,
} from "./guardSetupTexts.js";
import { useGuardProof } from "./useGuardProof.js";

/** Shows whether Claude Code's guard works, and how it judges an example. */
export function GuardProofPanel({ report }: { report: ProvisionReport }) {
  const bridge = getTavrinBridge();
  // The hook lives in `Panel`, so nothing is asked of the bridge when this returns early, and
  // `Panel` can count on a bridge that isn't null.
  if (!bridge || !guardPanelOptions(report).show) return null;
  return <Panel bridge={bridge} report={report} />;
}

function Panel({ bridge, report }: { bridge: TavrinBridge; report: ProvisionReport }) {
  const proof = useGuardProof(bridge, report);
  // A failed look wins over any install state still held. With no error and no install yet, `view`
  // is falsy and the checking line shows instead.
  const view =
    proof.lookError === null
      ? proof.install && guardInstallView(proof.install, guardPanelOptions(report))
      : guardLookFailedView(proof.lookError);
  return (
    <div className="stack">
      {view ? (
        <Finding {...view}>{view.body}</Finding>
      ) : (
        <p className="muted">Checking Claude Code’s guard…</p>
      )}
      <div className="line">
        {view?.canTry && (
          <Button small busy={proof.asking} onClick={proof.tryExample}>
            {proof.asking ? "Asking the guard…" : "Try it"}
          </Button>
        )}
        {view?.canCheckAgain && (
          <Button small busy={proof.looking} onClick={proof.look}>
            {proof.looking ? "Looking again…" : "Check again"}
          </Button>
        )}
      </div>
      <div role="status">{proof.dryRun && <DryRun result={proof.dryRun} />}</div>
    </div>
  );
}

/**
 * The example is shown even when the guard gave no answer, but the dry run hint needs `answered`.
 * For a refusal, the rule's title and reason come before the body in the same paragraph.
 */
function DryRun({ result }: { result: GuardDryRunResult }) {
  const view = guardDryRunView(result);
  return (
    <div className="stack">
      {view.answered && <p className="hint">Dry run, not recorded</p>}
      {result.example && (
        <p>
          Example: an agent asks to run <Measured>{result.example}</Measured>, which would delete
          everything in your home folder.
        </p>
      )}
      <Finding {...view}>
        {view.rule && `Rule: ${view.rule.title} — ${view.rule.why}. `}
        {view.body}
      </Finding>
    </div>
  );
}

interface FindingProps {
  tone: Tone;
  headline: string;
  details?: string;
  children: ReactNode;
}

/**
 * Callers spread a whole view into this, and its `body` has to be passed again as `children` to be
 * shown. Without `details` there is no disclosure.
 */
function Finding({ tone, headline, details, children }: FindingProps) {
  return (
    <>
      <p>
        <strong className={toneClass(tone)}>{headline}</strong>
      </p>
      <p>{children}</p>
      {details && (
        <Disclosure summary="Details">
          <Measured>{details}</Measured>
        </Disclosure>
      )}
    </>
  );
}
