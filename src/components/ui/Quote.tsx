import type { ComponentProps } from "react";
import { classNames } from "../../lib/classNames.js";
import "./quote.css";

interface Props extends ComponentProps<"p"> {
  /** For an agent's claim that nobody has checked. Place an "unverified" chip near it. */
  claim?: boolean;
}

/** The exact words of a person or an agent. */
export function Quote({ claim, className, ...rest }: Props) {
  return <p {...rest} className={classNames("quote", claim && "claim", className)} />;
}
