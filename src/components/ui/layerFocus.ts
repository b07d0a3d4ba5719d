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

/** The place itself, or else the first thing to focus in what is left around it. */
function focusNear(path: readonly Element[]): boolean {
  const left = path.find((element) => element.isConnected);
  if (!(left instanceof HTMLElement)) return false;
  return [left, ...focusableElements(left)].some((element) => {
    element.focus();
    return document.activeElement === element;
  });
}

/** From an element up to, but without, what every element of the page shares. */
function pathOf(element: Element): Element[] {
  const path: Element[] = [];
  for (let at: Element | null = element; at && !at.matches("#root, body, html"); ) {
    path.push(at);
    at = openerOfMenu(at) ?? at.parentElement;
  }
  return path;
}

/** The button of a menu, which never has the focus when the menu is opened with the mouse. */
function openerOfMenu(element: Element): Element | null {
  const opener = element.matches("[role=menu]") && element.getAttribute("aria-labelledby");
  return opener ? document.getElementById(opener) : null;
}
