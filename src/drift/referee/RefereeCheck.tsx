/*
 * Shows a form that sends one return and its decisions to a referee model, and below it the
 * outcome. The request is rebuilt from the props in each render, and its JSON is the key under
 * which the paid answer is requested and looked up. A click first passes the local blocks; then
 * `answerOf` makes the call and turns failures into ordinary results. `refereePanelState` reduces
 * the waiting flag and the answer to one state, from which `RefereeAnswer` picks a banner.
 */
import { useState } from "react";
import { modelVendorLabel, REFEREE_POOL } from "../../../common/agents/agentVendors.js";
import type { DriftCompareRequest, DriftCompareResult } from "../../../common/hosted/referee.js";
import { CHARGED_TEXT } from "../../account/credits.js";
import { createPaidAnswers } from "../../account/paidAnswers.js";
import { useErrorShownEvent } from "../../analytics/useErrorShownEvent.js";
import { Banner } from "../../components/ui/Banner.js";
import { Button } from "../../components/ui/Button.js";
import { Field } from "../../components/ui/Field.js";
import { SelectControl } from "../../components/ui/SelectControl.js";
import { TwoSides } from "../../components/ui/TwoSides.js";
import { getTavrinBridge, hasHostedService, NO_SERVICE_TEXT } from "../../lib/bridge.js";
import { plainErrorText } from "../../lib/errorTexts.js";
import { countNoun } from "../../lib/shortTexts.js";
import { askReferee } from "./askReferee.js";
import { useRefereeClosed } from "./refereeAccess.js";
import { companyLabel } from "./refereeChoice.js";
import { type RefereePanelState, refereePanelState, refereeRunBlock } from "./refereeRequest.js";
import { agentSideOf, decisionSideOf, removedPassagesText } from "./refereeTexts.js";

interface Props {
  /** The projects that the return and the decisions belong to. */
  projectIds: readonly string[];
  /**
   * Sent as it stands; text of nothing but white space counts as no return and blocks the run.
   */
  agentReturn: string;
  decisions: readonly string[];
  /** The company whose model the agent uses, as declared by the operator. Empty until he has. */
  vendor: string;
  /**
   * Further companies the referee may not come from. `askReferee` adds `vendor` to them and drops
   * duplicates.
   */
  avoidVendors: readonly string[];
  onVendorChange: (vendor: string) => void;
}

/**
 * Created once for the module: the hook and `ask` have to come from the same pair, and a call
 * inside the component would make a new pair in each render.
 */
const { usePaidAnswer, ask } = createPaidAnswers<DriftCompareResult>();

/** Lets a model from another company than the agent's compare the return with the decisions. */
export function RefereeCheck({
  projectIds,
  agentReturn,
  decisions,
  vendor,
  avoidVendors,
  onVendorChange,
}: Props) {
  const hasService = hasHostedService();
  const closed = useRefereeClosed();
  const [blocked, setBlocked] = useState<string | null>(null);
  const request: DriftCompareRequest = {
    primaryVendor: vendor,
    avoidVendors,
    decisions: decisions.map((summary) => ({ summary })),
    agentReturn,
  };
  // A change of the vendor, the return, the decisions or the avoided companies gives another key,
  // so an answer isn't shown beside texts it wasn't given for.
  const question = JSON.stringify(request);
  const { isAwaited, answer } = usePaidAnswer(question);
  // The chosen vendor is added in case it is outside the pool, as the select would otherwise have
  // no option for its value. An empty vendor adds nothing, and the set removes a duplicate.
  const companies = [...new Set([...REFEREE_POOL, ...(vendor ? [vendor] : [])])];

  async function run(): Promise<void> {
    // A closed referee takes precedence: the request itself is examined only when `closed` is
    // null.
    const why =
      closed ??
      refereeRunBlock({
        hasReturn: agentReturn.trim() !== "",
        hasDecisions: decisions.length > 0,
        primaryVendor: vendor,
        avoidVendors,
      });
    // Also set when it is null, which removes the reason left by an earlier click.
    setBlocked(why);
    if (why !== null) return;
    await ask(question, () => answerOf(request, projectIds));
  }

  return (
    <section className="drift-form referee-check">
      <h2>Referee check — a different vendor reads the return</h2>
      <p className="muted">
        A referee from a <em>different</em> vendor than your agent reads the return above against
        the decisions above, and quotes both sides of any contradiction. Findings are advisory.
      </p>
      <div className="line vendor">
        <Field label="Your agent's vendor">
          <SelectControl
            value={vendor || null}
            disabled={!hasService}
            placeholder="Pick the company whose model your agent uses…"
            options={companies.map((id) => ({ value: id, name: modelVendorLabel(id) }))}
            onChange={onVendorChange}
          />
        </Field>
        <Button busy={isAwaited} disabled={!hasService} onClick={() => void run()}>
          {isAwaited ? "Checking…" : "Run referee check"}
        </Button>
        <span className="hint">{hasService ? CHARGED_TEXT : NO_SERVICE_TEXT}</span>
      </div>
      {blocked && (
        <p role="status" className="pending">
          {blocked}
        </p>
      )}
      <RefereeAnswer state={refereePanelState(isAwaited, answer)} decisions={decisions} />
    </section>
  );
}

/**
 * Reports a missing bridge or a rejected call as `could_not_check`, so the panel has a message to
 * show. The request carries no `origin`, so `askReferee` takes the `checkBoundary` path and not
 * the one for automatic checks.
 */
async function answerOf(
  request: DriftCompareRequest,
  projectIds: readonly string[],
): Promise<DriftCompareResult> {
  // `as const` keeps `ok` and `error` as literal types, which the result type needs.
  const failed = (message: string) => ({ ok: false, error: "could_not_check", message }) as const;
  const bridge = getTavrinBridge();
  if (!bridge) return failed("The referee check is unavailable here.");
  try {
    // The `await` matters: if the promise were returned directly, its rejection would bypass the
    // `catch` below.
    return await askReferee(bridge, request, projectIds);
  } catch (error) {
    return failed(plainErrorText(error));
  }
}

/**
 * Titles for failures with a known outcome. A state without one gets the general title "Could not
 * check".
 */
const FAILURE_TITLES = {
  answer_not_used: "Referee’s answer not used",
  company_not_taken: "Can’t check this agent yet",
  held: "Held by your boundary",
  answer_lost: "No answer arrived",
} as const;

function RefereeAnswer({
  state,
  decisions,
}: {
  state: RefereePanelState;
  decisions: readonly string[];
}) {
  // The condition is passed as an argument because a hook can't be called inside one of the
  // branches below.
  useErrorShownEvent("drift", "could_not_check", state.kind === "could_not_check");
  if (state.kind === "contradictions") {
    const { items, refereeVendor } = state;
    const referee = refereeVendor ? ` — referee: ${companyLabel(refereeVendor)}` : "";
    return (
      <Banner
        role="status"
        tone="attention"
        title={countNoun(items.length, "contradiction") + referee}
      >
        {items.map(({ claim, referee_side, agent_side, quote }) => (
          <div key={`${claim}${referee_side}${agent_side}`} className="finding">
            {claim && <em>{claim}</em>}
            <TwoSides
              sides={[decisionSideOf(referee_side, decisions), agentSideOf(agent_side, quote)]}
            />
          </div>
        ))}
        <p>
          {removedPassagesText(state.passagesRemoved)} Advisory — a referee's reading of two texts.
          You decide.
        </p>
      </Banner>
    );
  }
  if (state.kind === "clean") {
    const referee = state.refereeVendor ? ` (${companyLabel(state.refereeVendor)})` : "";
    // Only a reading of the whole text earns the success tone. With 0 passages removed the title
    // is "No contradictions found"; with 1 it gets the attention tone and ends in "in what could
    // be read".
    const isWhole = state.passagesRemoved === 0;
    return (
      <Banner
        role="status"
        tone={isWhole ? "success" : "attention"}
        title={`No contradictions found${isWhole ? "" : " in what could be read"}`}
      >
        <p>
          The referee{referee} read the return against your decisions and found nothing that
          contradicts them. {removedPassagesText(state.passagesRemoved)} Advisory, not a guarantee.
        </p>
      </Banner>
    );
  }
  if (state.kind === "could_not_check") {
    // The outcome also selects the last sentence. Without one, the text says that the referee did
    // not run and suggests another try; with one it doesn't claim that, since an answer may have
    // arrived and been rejected.
    const { message, outcome } = state;
    return (
      <Banner
        role="status"
        tone="attention"
        title={outcome ? FAILURE_TITLES[outcome] : "Could not check"}
      >
        <p>
          {message} This is <em>not</em> a result
          {outcome
            ? ', so it is not "no drift".'
            : ' — the referee did not run, so it is not "no drift". Try again.'}
        </p>
      </Banner>
    );
  }
  // The remaining states, which have no result to report, show nothing.
  return null;
}
