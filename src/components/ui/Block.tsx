import type { ComponentProps, ReactNode } from "react";
import { classNames } from "../../lib/classNames.js";
import "./block.css";

interface Props extends ComponentProps<"section"> {
  heading: ReactNode;
}

/** A heading in the margin with its content beside it. Used for lists in drawers and Settings. */
export function Block({ heading, className, children, ...rest }: Props) {
  return (
    <section {...rest} className={classNames("block", className)}>
      <h3>{heading}</h3>
      <div className="stack">{children}</div>
    </section>
  );
}
