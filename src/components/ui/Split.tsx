import type { ComponentProps } from "react";
import { classNames } from "../../lib/classNames.js";
import "./split.css";

/** Two columns: the current state on the left, events on the right. */
export function Split({ className, ...rest }: ComponentProps<"div">) {
  return <div {...rest} className={classNames("split", className)} />;
}
