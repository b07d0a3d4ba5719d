import { type RefObject, useEffect, useRef } from "react";

/**
 * For what takes the place of the very control that had the focus: it is announced, and what the
 * operator goes on typing presses no other button. Give the element `tabIndex={-1}`.
 */
export function useFocusOnArrival<Element extends HTMLElement>(): RefObject<Element | null> {
  const place = useRef<Element>(null);
  useEffect(() => place.current?.focus(), []);
  return place;
}
