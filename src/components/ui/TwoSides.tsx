import { Fragment, type ReactNode } from "react";
import { Quote } from "./Quote.js";
import "./twoSides.css";

/** Both sides of a contradiction: a decision, and what goes against it. */
export function TwoSides({
  sides,
}: {
  sides: readonly {
    label: string;
    quote: ReactNode;
    claim?: boolean;
    /** Where the text comes from. */
    source?: string;
  }[];
}) {
  return (
    <dl className="two-sides">
      {sides.map(({ label, quote, claim, source }) => (
        <Fragment key={label}>
          <dt>{label}</dt>
          <dd>
            <Quote claim={claim}>{quote}</Quote>
            {source && <small className="hint">{source}</small>}
          </dd>
        </Fragment>
      ))}
    </dl>
  );
}
