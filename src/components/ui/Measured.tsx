import type { ComponentProps } from "react";
import { classNames } from "../../lib/classNames.js";
import "./measured.css";

/** Values from a machine: paths, ids, counts and hashes. */
export function Measured({ className, ...rest }: ComponentProps<"span">) {
  return <span {...rest} className={classNames("measured", className)} />;
}
