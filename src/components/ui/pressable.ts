import type { MouseEvent, MouseEventHandler } from "react";

interface Pressing {
  disabled?: boolean | undefined;
  busy?: boolean | undefined;
  onClick?: MouseEventHandler<HTMLButtonElement> | undefined;
}

/**
 * The attributes of a button that can't be used at the moment. It ignores clicks but keeps the
 * focus, which the native `disabled` attribute would remove.
 */
export function pressable({ disabled, busy, onClick }: Pressing) {
  if (!disabled && !busy) return { onClick };
  return { "aria-disabled": true, "aria-busy": busy || undefined, onClick: ignorePress };
}

/** Also prevents a submit button from sending its form. */
function ignorePress(event: MouseEvent): void {
  event.preventDefault();
  event.stopPropagation();
}
