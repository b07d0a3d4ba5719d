import type { ComponentProps } from "react";
import { classNames } from "../../lib/classNames.js";
import "./split.css";

/** Two columns: what stands on the left, what happens on the right. */
export function Split({ className, ...rest }: ComponentProps<"div">) {
  return <div {...rest} className={classNames("split", className)} />;
}
