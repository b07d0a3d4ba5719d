import type { ComponentProps, ReactNode } from "react";
import { classNames } from "../../lib/classNames.js";
import "./block.css";

interface Props extends ComponentProps<"section"> {
  heading: ReactNode;
}

/** A heading in the margin, its content beside it. Drawers and Settings are lists of blocks. */
export function Block({ heading, className, children, ...rest }: Props) {
  return (
    <section {...rest} className={classNames("block", className)}>
      <h3>{heading}</h3>
      <div className="stack">{children}</div>
    </section>
  );
}
