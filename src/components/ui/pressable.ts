import type { MouseEvent, MouseEventHandler } from "react";

interface Pressing {
  disabled?: boolean | undefined;
  busy?: boolean | undefined;
  onClick?: MouseEventHandler<HTMLButtonElement> | undefined;
}

/**
 * A button that can't be pressed now says so, ignores presses and stays focusable: one that became
 * natively `disabled` would drop the focus to the page's body for good.
 */
export function pressable({ disabled, busy, onClick }: Pressing) {
  if (!disabled && !busy) return { onClick };
  return { "aria-disabled": true, "aria-busy": busy || undefined, onClick: ignorePress };
}

/** Also keeps a submit button from sending its form. */
function ignorePress(event: MouseEvent): void {
  event.preventDefault();
  event.stopPropagation();
}
