/*
 * Shows a finished text check: a banner with the summary, then one entry for each decision, then a
 * reminder of what a text match can prove. Nothing is compared here. The counts in the report set
 * the banner's tone, and each row's own label and flag decide how its entry looks and whether
 * quotes appear. The side-by-side quotes are exported, so they can be shown without a whole
 * report.
 */
import { Banner } from "../../components/ui/Banner.js";
import { Mark } from "../../components/ui/Mark.js";
import { Rows } from "../../components/ui/Rows.js";
import { TwoSides } from "../../components/ui/TwoSides.js";
import {
  LOCAL_CHECK_HEADING,
  type LocalDriftReport,
  type LocalDriftRow,
  localCheckLabels,
} from "./localDriftReport.js";

/** The result of the text check for each decision. */
export function LocalCheckResult({ report }: { report: LocalDriftReport }) {
  const { rows, contradictions, mentions, summary, note } = report;
  return (
    <section aria-label={LOCAL_CHECK_HEADING} className="stack">
      <Banner
        role="status"
        tone={contradictions + mentions > 0 ? "attention" : undefined}
        title={summary}
      >
        {note && <p>{note}</p>}
      </Banner>
      <Rows>
        {rows.map((row) => (
          <li key={row.decisionId} className="finding">
            <Finding row={row} />
          </li>
        ))}
      </Rows>
      <p className="hint">
        A text match against your own recorded strings. It can expose a contradiction; it cannot
        confirm support. You decide.
      </p>
    </section>
  );
}

function Finding({ row: { label, mention, decisionText, flag, reason } }: { row: LocalDriftRow }) {
  // A mention gets the caution mark even if its label isn't "conflicts", just as the banner adds
  // mentions to contradictions.
  const isFound = label === "conflicts" || mention;
  return (
    <>
      <p className="line">
        <Mark state={isFound ? "caution" : "waiting"} />
        <b className={isFound ? "pending" : undefined}>{localCheckLabels[label]}</b>
      </p>
      <p>{decisionText}</p>
      {flag && <DriftSides {...flag.evidence} />}
      <p className="hint">{reason}</p>
    </>
  );
}

/** A recorded decision, and the words of the return that seem to go against it. */
export function DriftSides({
  decisionQuote,
  matchedAlternative,
  returnQuote,
}: {
  decisionQuote: string;
  /**
   * Without it the "Rejected" side is left out, and the decision and the agent's words remain.
   */
  matchedAlternative?: string;
  returnQuote: string;
}) {
  return (
    <TwoSides
      sides={[
        { label: "Decision", quote: `“${decisionQuote}”` },
        ...(matchedAlternative ? [{ label: "Rejected", quote: `“${matchedAlternative}”` }] : []),
        { label: "Agent", quote: `“${returnQuote}”`, claim: true },
      ]}
    />
  );
}
