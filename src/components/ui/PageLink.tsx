import { Link, type LinkProps } from "react-router";
import { classNames } from "../../lib/classNames.js";
import "./linkButton.css";

/** A link to another page of the console, within a sentence or at the end of a line. */
export function PageLink({ className, ...rest }: LinkProps) {
  return <Link {...rest} className={classNames("link", className)} />;
}
