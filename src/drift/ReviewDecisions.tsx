/*
 * Lists the decisions that a return was checked against, each with a mark, a label and its text,
 * then the referee's line and the button to run a referee. It keeps no state: the caller passes in
 * the labels and the verdict, and what is null or empty is left out.
 */
import { Mark, type MarkState } from "../components/ui/Mark.js";
import { type ReviewDecision, reviewDecisionSummary } from "./decisionReview.js";
import { RefereeRunButton } from "./referee/RefereeRunButton.js";
import type { RefereeTarget } from "./referee/refereeOnRequest.js";
import { type RefereeLabel, refereeLabelTexts } from "./refereeLabels.js";

interface Props {
  decisions: readonly ReviewDecision[];
  /** The text of the referee's recorded verdict. */
  refereeLine: string | null;
  /**
   * Null hides the run button. The button is keyed by `signalId`, so another return gets a fresh
   * button instead of the state of the previous one.
   */
  refereeTarget: RefereeTarget | null;
  /** A referee's verdict on this return and these decisions is on the record. */
  isRefereed: boolean;
}

/** Shows for each decision whether the return goes against it, and who says so. */
export function ReviewDecisions({ decisions, refereeLine, refereeTarget, isRefereed }: Props) {
  return (
    <>
      <p>{reviewDecisionSummary(decisions)}</p>
      {decisions.length > 0 && (
        <ul className="stack">
          {decisions.map(({ decisionId, decisionText, label, provenance, mention }) => {
            // A mention overrides the label's own mark: a `supported` decision with a mention gets
            // the caution mark and shows its provenance as a hint, while its label text stays that
            // of `supported`.
            const mark = mention ? "caution" : MARKS[label];
            return (
              <li key={decisionId} title={provenance}>
                <span className="line">
                  <Mark state={mark} />
                  <b className={mark === "caution" ? "pending" : undefined}>
                    {refereeLabelTexts[label]}
                  </b>
                </span>
                {decisionText}
                {mark === "caution" && <p className="hint">{provenance}</p>}
              </li>
            );
          })}
        </ul>
      )}
      {decisions.some(({ label }) => label === "not_established") && (
        <p className="hint">
          {refereeLabelTexts.not_established}: no check shows whether the work follows it. The rule
          itself stands.
        </p>
      )}
      {refereeLine && <p className="hint">{refereeLine}</p>}
      {refereeTarget && (
        <RefereeRunButton
          key={refereeTarget.signalId}
          target={refereeTarget}
          isRefereed={isRefereed}
        />
      )}
    </>
  );
}

/**
 * Typed as a full record, so a new `RefereeLabel` doesn't compile until it has a mark here.
 */
const MARKS: Readonly<Record<RefereeLabel, MarkState>> = {
  supported: "done",
  conflicts: "caution",
  may_conflict: "caution",
  not_established: "waiting",
};
