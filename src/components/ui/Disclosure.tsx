/*
 * Wraps the browser's own `details` element, which opens and closes itself, and reports each
 * change to the caller as a boolean.
 */
import { ChevronRight } from "lucide-react";
import type { ComponentProps, ReactNode } from "react";
import { classNames } from "../../lib/classNames.js";
import { Icon } from "./Icon.js";
import "./disclosure.css";

interface Props extends Omit<ComponentProps<"details">, "onToggle"> {
  summary: ReactNode;
  /**
   * Gets the new state, read from the element once it has changed, in place of the DOM event.
   */
  onToggle?: (open: boolean) => void;
}

/** Details that are shown on request. Initially closed unless `open` is set. */
export function Disclosure({ summary, onToggle, className, children, ...rest }: Props) {
  return (
    <details
      {...rest}
      className={classNames("disclosure", className)}
      onToggle={({ currentTarget }) => onToggle?.(currentTarget.open)}
    >
      <summary>
        <Icon of={ChevronRight} className="right" />
        {summary}
      </summary>
      {children}
    </details>
  );
}
