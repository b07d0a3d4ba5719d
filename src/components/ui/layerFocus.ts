import { useRef } from "react";
import { focusableElements } from "../../lib/focusable.js";

/**
 * The places that last had the focus, newest first, each with the elements around it. A layer can be
 * opened by something that is gone when it closes: a menu's item, a button of a row that was removed.
 */
let visited: readonly Element[][] = [];
const REMEMBERED = 12;

document.addEventListener(
  "focusin",
  ({ target }) => {
    if (target instanceof Element) visited = [pathOf(target), ...visited.slice(0, REMEMBERED - 1)];
  },
  true,
);

/**
 * Where a layer's focus begins and where it goes afterwards. It begins in the first field, or else
 * on the first control, and returns to what opened the layer or to what is left around it.
 */
export function useLayerFocus() {
  const before = useRef(visited);
  return {
    onOpenAutoFocus(event: Event): void {
      before.current = visited;
      const layer = event.currentTarget;
      const field = layer instanceof Element && layer.querySelector<HTMLElement>(FIELDS);
      if (!field) return;
      event.preventDefault();
      field.focus();
    },
    onCloseAutoFocus(event: Event): void {
      event.preventDefault();
      // A newer layer, or the operator, may have taken the focus in the meantime.
      if (document.activeElement && document.activeElement !== document.body) return;
      for (const path of before.current) if (focusNear(path)) return;
      focusableElements(document.body)[0]?.focus();
    },
  };
}

const FIELDS =
  "input:not([type=hidden], :disabled), textarea:not(:disabled), select:not(:disabled), [role=combobox]";

function focusNear(path: readonly Element[]): boolean {
  const [place, ...around] = path;
  if (place instanceof HTMLElement && place.isConnected) {
    place.focus();
    if (document.activeElement === place) return true;
  }
  const near = around.find((element) => element.isConnected);
  const left = near && focusableElements(near)[0];
  left?.focus();
  return left !== undefined && document.activeElement === left;
}

/** From an element up to, but without, what every element of the page shares. */
function pathOf(element: Element): Element[] {
  const path: Element[] = [];
  for (let at: Element | null = element; at && !at.matches("#root, body, html"); ) {
    path.push(at);
    at = at.parentElement;
  }
  return path;
}
