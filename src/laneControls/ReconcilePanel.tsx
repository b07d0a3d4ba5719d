/*
 * Lets the operator pay for a comparison of an agent's report with its changes and check results,
 * and shows the findings. A press goes through the boundary check, then the paid bridge call, and
 * ends as a response or a failure text. The outcome is held outside the component under a key
 * built from the return, so a panel that closes and opens again finds the running check or its
 * result. The findings are then sorted into contradicted and unconfirmed claims before they are
 * drawn.
 */
import { X } from "lucide-react";
import { useState } from "react";
import type {
  Divergence,
  ReconcileRequest,
  ReconcileResponse,
} from "../../common/hosted/reconcile.js";
import { CHARGED_TEXT, paidCall } from "../account/credits.js";
import { createPaidAnswers } from "../account/paidAnswers.js";
import { checkBoundary } from "../boundaries/checkBoundary.js";
import { Banner } from "../components/ui/Banner.js";
import { Button } from "../components/ui/Button.js";
import { Quote } from "../components/ui/Quote.js";
import { removedPassagesText } from "../drift/referee/refereeTexts.js";
import { boundaryScope, projectIdsOf } from "../lanes/boundaryScope.js";
import { getTavrinBridge, hasHostedService } from "../lib/bridge.js";
import { sentenceText } from "../lib/errorTexts.js";
import { sendAct } from "../lib/sendAct.js";
import { countNoun } from "../lib/shortTexts.js";
import {
  reconcileAlignedText,
  reconcileMethodBanner,
  reconcileNoClaimsText,
} from "./reconcileTexts.js";

/**
 * The inherited request fields name the lane. Both paths may be null here, and the button stays
 * disabled until both are known.
 */
interface Props extends Omit<ReconcileRequest, "boardFolderPath" | "workspacePath"> {
  boardFolderPath: string | null;
  /** The agent's isolated copy. */
  workspacePath: string | null;
  /** Identifies this return among all of the agent's returns. */
  returnId: string;
  disabled?: boolean;
  onReconciled?: (response: ReconcileResponse) => void;
}

/**
 * Both fields can be set at once: a failed re-check keeps the earlier response and adds its
 * failure, while a successful one returns no failure and so clears the old one.
 */
interface Reconciliation {
  /** The result of the last check that could run. */
  response: ReconcileResponse | null;
  /** Why the newest check couldn't run. */
  failure?: string;
}

/**
 * Created once for the module, so panels that come and go share the same answers.
 */
const { usePaidAnswer, ask } = createPaidAnswers<Reconciliation>();

/**
 * Compares what an agent says with its changes and its checks. The result isn't recorded and blocks
 * nothing.
 */
export function ReconcilePanel(props: Props) {
  const { boardFolderPath, workspacePath, returnId, disabled, onReconciled, ...lane } = props;
  // A key compared by value, so a new mount with the same props finds the same answer. Another
  // return, copy or lane field gives another key, and a result can't show up under work it doesn't
  // belong to.
  const question = JSON.stringify([boardFolderPath, workspacePath, returnId, lane]);
  const { isAwaited: isRunning, answer } = usePaidAnswer(question);
  const { response = null, failure } = answer ?? {};
  // Lost when the panel unmounts, unlike the answer itself, so a dismissed result can be seen
  // again after reopening.
  const [isDismissed, setIsDismissed] = useState(false);
  const bridge = getTavrinBridge();
  // Must stay below the hooks, because React needs them called in the same order on each render.
  if (!bridge || !hasHostedService() || isDismissed) return null;

  const run = async () => {
    if (!boardFolderPath || !workspacePath) return;
    await ask(question, async () => {
      // The boundary is checked before anything is sent. If it refuses, the paid call is not made
      // and its message becomes the failure.
      const scope = boundaryScope(projectIdsOf([lane.taskId]));
      const boundary = await checkBoundary({ kind: "hosted-review", ...scope });
      if (!boundary.allowed) return { response, failure: boundary.message };
      const outcome = await sendAct(() =>
        paidCall(() => bridge.reconcileLane({ ...lane, boardFolderPath, workspacePath })),
      );
      // There are two ways to fail: the act itself may not get done, or it gets done and the
      // answer holds a refusal. Both carry a message instead of a response, so one test for
      // "response" covers them.
      const reply = outcome.kind === "done" ? outcome.answer : outcome;
      if (!("response" in reply)) return { response, failure: sentenceText(reply.message) };
      // Runs for a successful check alone, and it is the callback from the render in which the
      // button was pressed.
      onReconciled?.(reply.response);
      return { response: reply.response };
    });
  };
  return (
    <div className="stack" data-testid="reconcile">
      <p className="line">
        <b>Narrative vs. its own evidence</b>
        <Button
          small
          busy={isRunning}
          disabled={disabled || !boardFolderPath || !workspacePath}
          onClick={run}
        >
          {isRunning ? "Reconciling…" : response ? "Re-check" : "Reconcile"}
        </Button>
        {response && (
          <Button
            kind="quiet"
            small
            icon={X}
            aria-label="Dismiss reconcile result"
            onClick={() => setIsDismissed(true)}
          />
        )}
      </p>
      <p className="hint">
        {!response &&
          "Check the agent’s summary against the real diff + test output. Ordinal reconciliation — advisory, never a gate. "}
        Sends the agent’s report, its changes and its check results to Ostrand’s AI service.{" "}
        {CHARGED_TEXT}
      </p>
      {response && <Findings response={response} />}
      {failure !== undefined && !isRunning && (
        <p className="alarm" role="alert">
          Reconcile could not run: {failure} Nothing was recorded.
        </p>
      )}
    </div>
  );
}

/**
 * Shows the findings and also how far they reach: the method used, the claims that were left out
 * and the passages that were removed.
 */
function Findings({ response }: { response: ReconcileResponse }) {
  const { method, claimMethod, claimsSent, claimsNotSent, passagesRemoved } = response;
  const { contradicted, neutral } = reconcileView(response);
  // Shown when both lists are empty. The method "none" means that there were no claims to compare,
  // which must not read as agreement.
  const headline = method === "none" ? reconcileNoClaimsText : reconcileAlignedText;
  return (
    <>
      <p className="hint">{reconcileMethodBanner(method)}</p>
      {contradicted.length + neutral.length === 0 && <p>{headline}</p>}
      {claimsNotSent > 0 && (
        <p className="pending">
          Only the first {countNoun(claimsSent, "claim")} of the report could be checked. Nobody has
          checked the other {claimsNotSent}.
        </p>
      )}
      {contradicted.map((claim) => (
        <Claim key={claim.claim} of={claim} isContradicted />
      ))}
      {neutral.map((claim) => (
        <Claim key={claim.claim} of={claim} />
      ))}
      <p className="hint">
        Claims: split from the return by sentence/bullet ({claimMethod}); evidence: deterministic
        diff + test output ({countNoun(claimsSent, "claim")} checked).{" "}
        {removedPassagesText(passagesRemoved)}
      </p>
    </>
  );
}

/** Comparing words can't prove a contradiction, so only findings by a model count as one. */
function reconcileView({ divergences }: Pick<ReconcileResponse, "divergences">) {
  // Both conditions are needed: "contradicts" from "llm-nli" counts, while "contradicts" from
  // "lexical-fallback" is moved to the neutral list below.
  const isContradicted = ({ label, method }: Divergence) =>
    label === "contradicts" && method === "llm-nli";
  // An entry lands in at most one list. Entries labelled neutral come first, followed by the
  // contradictions that weren't found by a model.
  return {
    contradicted: divergences.filter(isContradicted),
    neutral: [
      ...divergences.filter(({ label }) => label === "neutral"),
      ...divergences.filter((entry) => entry.label === "contradicts" && !isContradicted(entry)),
    ],
  };
}

function Claim({ of: { claim, rationale }, isContradicted = false }: ClaimProps) {
  return (
    <Banner
      tone={isContradicted ? "tampered" : "pending"}
      title={
        isContradicted ? "Contradicted by its own evidence" : "Unconfirmed by its own evidence"
      }
    >
      <Quote claim>“{claim}”</Quote>
      {rationale && <p>{rationale}</p>}
    </Banner>
  );
}

interface ClaimProps {
  of: Divergence;
  isContradicted?: boolean;
}
