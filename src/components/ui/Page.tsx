import { type ComponentProps, useRef } from "react";
import { classNames } from "../../lib/classNames.js";
import { useKeptFocus } from "../../lib/useKeptFocus.js";
import "./page.css";

interface Props extends Omit<ComponentProps<"div">, "ref"> {
  /** `reading` for Settings and Drift check, `wide` for pages of several columns. */
  width?: "reading" | "wide";
}

/** The content of a screen: a `PageHeader`, then its sections. */
export function Page({ width, className, ...rest }: Props) {
  const place = useRef<HTMLDivElement>(null);
  useKeptFocus(place);
  return <div {...rest} ref={place} className={classNames("page", width, className)} />;
}
