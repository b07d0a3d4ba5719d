import { Fragment, type ReactNode } from "react";
import { classNames } from "../../lib/classNames.js";
import "./facts.css";

interface Props {
  /** `[name, value]`; an entry whose value is null or undefined is left out. */
  facts: readonly (readonly [name: string, value: ReactNode])[];
  className?: string;
}

/** Names and their values, in two columns. */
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
