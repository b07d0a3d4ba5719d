import type { ComponentProps } from "react";
import { classNames } from "../../lib/classNames.js";
// Of several quick clicks, only the first counts.
import "../../lib/presses.js";
import { Icon, type LucideIcon } from "./Icon.js";
import { pressable } from "./pressable.js";
import { Spinner } from "./Spinner.js";
import "./button.css";

interface Props extends ComponentProps<"button"> {
  /** Use `primary` once per page or dialog, and `quiet` for what is rarely needed. */
  kind?: "plain" | "primary" | "quiet";
  /** For use in rows and banners. */
  small?: boolean;
  /** Without children, the button shows only the icon and needs an `aria-label`. */
  icon?: LucideIcon;
  /**
   * The action is running, and the children are its "…ing" label. The button keeps the focus and
   * ignores clicks.
   */
  busy?: boolean;
}

/**
 * The button for every action. When `disabled`, it keeps the focus too; give the reason in `title`
 * or beside it.
 */
export function Button({
  kind = "plain",
  small,
  icon,
  busy,
  disabled,
  onClick,
  className,
  children,
  ...rest
}: Props) {
  const alone = children === undefined || children === null;
  return (
    <button
      type="button"
      {...rest}
      {...pressable({ disabled, busy, onClick })}
      className={classNames(
        "button",
        kind !== "plain" && kind,
        small && "small",
        alone && "square",
        className,
      )}
    >
      {busy ? <Spinner /> : icon && <Icon of={icon} />}
      {children}
    </button>
  );
}
