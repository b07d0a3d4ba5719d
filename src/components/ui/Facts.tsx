import { Fragment, type ReactNode } from "react";
import { classNames } from "../../lib/classNames.js";
import "./facts.css";

interface Props {
  /** Pairs of name and value. Those with a value of null or undefined are left out. */
  facts: readonly (readonly [name: string, value: ReactNode])[];
  className?: string;
}

/** Names and values in two columns. */
export function Facts({ facts, className }: Props) {
  return (
    <dl className={classNames("facts", className)}>
      {facts.map(
        ([name, value]) =>
          value !== null &&
          value !== undefined && (
            <Fragment key={name}>
              <dt>{name}</dt>
              <dd>{value}</dd>
            </Fragment>
          ),
      )}
    </dl>
  );
}
