import type { ComponentProps } from "react";
import { classNames } from "../../lib/classNames.js";
import "./log.css";

/** The output of a program, unchanged. Long output can be scrolled, also with the keyboard. */
export function Log({ className, ...rest }: ComponentProps<"pre">) {
  // biome-ignore lint/a11y/noNoninteractiveTabindex: what scrolls must be reachable by keyboard
  return <pre tabIndex={0} {...rest} className={classNames("log", className)} />;
}
