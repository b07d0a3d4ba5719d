import { focusableElements } from "./focusable.js";

/** Finds a new place for the keyboard focus when the focused element disappears. */

/**
 * Focuses the first element of `path` that is still on the page, or else the first focusable
 * element inside it.
 */
export function focusNear(path: readonly Element[], options?: FocusOptions): boolean {
  const left = path.find((element) => element.isConnected);
  if (!(left instanceof HTMLElement)) return false;
  return [left, ...focusableElements(left)].some((element) => {
    element.focus(options);
    return document.activeElement === element;
  });
}

/**
 * The element and its ancestors, nearest first, without the root elements that every element
 * shares. A menu is followed by the button that opened it.
 */
export function pathOf(element: Element): Element[] {
  const path: Element[] = [];
  for (let at: Element | null = element; at && !at.matches("#root, body, html"); ) {
    path.push(at);
    at = openerOfMenu(at) ?? at.parentElement;
  }
  return path;
}

/**
 * The button that opened a menu. It can't be found through the focus, since a click with the mouse
 * doesn't always focus it.
 */
function openerOfMenu(element: Element): Element | null {
  const opener = element.matches("[role=menu]") && element.getAttribute("aria-labelledby");
  return opener ? document.getElementById(opener) : null;
}
