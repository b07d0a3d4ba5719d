import type { ComponentProps } from "react";
import { classNames } from "../../lib/classNames.js";
import { pressable } from "./pressable.js";
import "./linkButton.css";

interface Props extends ComponentProps<"button"> {
  /** The action is running. The button keeps the focus and ignores clicks. */
  busy?: boolean;
}

/** An action within a sentence or at the end of a line, always underlined. */
export function LinkButton({ busy, disabled, onClick, className, ...rest }: Props) {
  return (
    <button
      type="button"
      {...rest}
      {...pressable({ disabled, busy, onClick })}
      className={classNames("link", className)}
    />
  );
}
