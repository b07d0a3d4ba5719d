import { type RefObject, useEffect, useRef } from "react";

/**
 * Focuses an element when it appears. Use it for something that replaces the control that had the
 * focus: screen readers then announce it, and further key presses don't trigger another button. The
 * element needs `tabIndex={-1}`.
 */
export function useFocusOnArrival<Element extends HTMLElement>(): RefObject<Element | null> {
  const place = useRef<Element>(null);
  useEffect(() => place.current?.focus(), []);
  return place;
}
