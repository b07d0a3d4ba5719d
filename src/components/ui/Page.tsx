import type { ComponentProps } from "react";
import { classNames } from "../../lib/classNames.js";
import "./page.css";

interface Props extends ComponentProps<"div"> {
  /** `reading` for Settings and Drift check, `wide` for pages of several columns. */
  width?: "reading" | "wide";
}

/** The content of a screen: a `PageHeader`, then its sections. */
export function Page({ width, className, ...rest }: Props) {
  return <div {...rest} className={classNames("page", width, className)} />;
}
