import { type ComponentProps, useRef } from "react";
import { classNames } from "../../lib/classNames.js";
import { useKeptFocus } from "../../lib/useKeptFocus.js";
import "./page.css";

interface Props extends Omit<ComponentProps<"div">, "ref"> {
  /** `reading` is for pages of text such as Settings, `wide` for pages with several columns. */
  width?: "reading" | "wide";
}

/** The content of a page: a `PageHeader` followed by its sections. */
export function Page({ width, className, ...rest }: Props) {
  const place = useRef<HTMLDivElement>(null);
  useKeptFocus(place);
  return <div {...rest} ref={place} className={classNames("page", width, className)} />;
}
