import type { ComponentProps } from "react";
import { classNames } from "../../lib/classNames.js";
import { Icon, type LucideIcon } from "./Icon.js";
import { pressable } from "./pressable.js";
import { Spinner } from "./Spinner.js";
import "./button.css";

interface Props extends ComponentProps<"button"> {
  /** `primary` once per screen or layer, `quiet` for what is rarely pressed. */
  kind?: "plain" | "primary" | "quiet";
  /** Inside rows and banners. */
  small?: boolean;
  /** Without children it stands alone, and `aria-label` names the button. */
  icon?: LucideIcon;
  /** The act runs: the children are its "…ing" label. The focus stays, presses are ignored. */
  busy?: boolean;
}

/** Every act of the operator. `disabled` keeps the focus too; say why in `title` or beside it. */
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
