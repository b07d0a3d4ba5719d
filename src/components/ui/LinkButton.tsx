import type { ComponentProps } from "react";
import { classNames } from "../../lib/classNames.js";
import { pressable } from "./pressable.js";
import "./linkButton.css";

interface Props extends ComponentProps<"button"> {
  /** The act runs: the focus stays, presses are ignored. */
  busy?: boolean;
}

/** An act within a sentence or at the end of a line, always underlined. */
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
