import type { ComponentProps } from "react";
import { classNames } from "../../lib/classNames.js";
import "./measured.css";

/** What a machine measured: paths, ids, counts, hashes. */
export function Measured({ className, ...rest }: ComponentProps<"span">) {
  return <span {...rest} className={classNames("measured", className)} />;
}
