import type { KeyboardEvent } from "react";

/**
 * Whether an input method gets this key, as when Enter takes a suggested word. Some browsers tell the
 * last one only by its old code.
 */
export function isComposing({ nativeEvent: { isComposing, keyCode } }: KeyboardEvent): boolean {
  return isComposing || keyCode === 229;
}
