import type { ComponentProps } from "react";
import { classNames } from "../../lib/classNames.js";
import "./statusBar.css";

/** One line about the current state, between two thin lines. */
export function StatusBar({
  label,
  className,
  ...rest
}: ComponentProps<"section"> & { label: string }) {
  return <section {...rest} aria-label={label} className={classNames("status-bar", className)} />;
}
