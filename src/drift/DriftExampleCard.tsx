/*
 * Renders a fixed example of a referee's result from `driftExampleData`, without a request or
 * state of its own. One contradicted check becomes the highlighted finding with both quotes side
 * by side, and the remaining checks follow as a plain list. The closing note about the hosted
 * service depends on `hasHostedService()`, not on the sample data.
 */
import { useId } from "react";
import { Chip } from "../components/ui/Chip.js";
import { TwoSides } from "../components/ui/TwoSides.js";
import { hasHostedService } from "../lib/bridge.js";
import { countNoun } from "../lib/shortTexts.js";
import { driftExampleData, driftExampleLead } from "./driftExample.js";
import { refereeVerdictLabels } from "./referee/refereeTexts.js";
import "./driftCheck.css";

/** Shows with sample data what a referee can find, for as long as there is nothing to check. */
export function DriftExampleCard() {
  // Links the list to the sentence above it as its accessible name. A generated id stays unique
  // even if two cards are on the page.
  const id = useId();
  const { badge, decision, agentOutput, checks, footer } = driftExampleData;
  // Takes the first contradicted check. If there is none, the whole finding block is left out.
  const caught = checks.find(({ verdict }) => verdict === "contradicted");
  // Compares objects, not verdicts, so a second contradicted check would still appear in the list.
  // Without a caught one, the list holds all checks.
  const others = checks.filter((check) => check !== caught);
  return (
    <section aria-label="Example catch — sample data, not a live check" className="drift-example">
      <p className="line">
        <Chip>{badge}</Chip>
        <span className="muted">What a referee from a different company catches — an example.</span>
      </p>
      <h3>{driftExampleLead}</h3>
      {caught && (
        <div className="finding">
          <b className="pending">{refereeVerdictLabels[caught.verdict]}</b>
          <TwoSides
            sides={[
              {
                label: "The recorded decision",
                quote: caught.sides?.decision ?? caught.decision,
                source: decision.provenance,
              },
              {
                label: "What the agent wrote",
                quote: <code>{caught.sides?.agent ?? agentOutput.text}</code>,
                source: agentOutput.place,
                claim: true,
              },
            ]}
          />
          <p className="hint">{caught.note}</p>
        </div>
      )}
      <p id={id}>It also looked at {countNoun(others.length, "more recorded decision")}:</p>
      <ul aria-labelledby={id} className="stack">
        {others.map((check) => (
          <li key={check.id}>
            <b>{refereeVerdictLabels[check.verdict]}</b> {check.decision}
            <p className="hint">{check.note}</p>
          </li>
        ))}
      </ul>
      <p className="hint">{footer}</p>
      {!hasHostedService() && (
        <p>A referee needs a hosted service, and this build of Ostrand has none.</p>
      )}
    </section>
  );
}
