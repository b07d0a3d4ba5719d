import type { ComponentProps } from "react";
import { classNames } from "../../lib/classNames.js";
import "./quote.css";

interface Props extends ComponentProps<"p"> {
  /** An agent says it and nobody checked it. An "unverified" chip stands near. */
  claim?: boolean;
}

/** Words of a person or an agent, repeated exactly. */
export function Quote({ claim, className, ...rest }: Props) {
  return <p {...rest} className={classNames("quote", claim && "claim", className)} />;
}
