import { focusableElements } from "./focusable.js";

/** Where the focus was, and what takes its place when that is gone. */

/** The place itself, or else the first thing to focus in what is left around it. */
export function focusNear(path: readonly Element[], options?: FocusOptions): boolean {
  const left = path.find((element) => element.isConnected);
  if (!(left instanceof HTMLElement)) return false;
  return [left, ...focusableElements(left)].some((element) => {
    element.focus(options);
    return document.activeElement === element;
  });
}

/** From an element up to, but without, what every element of the page shares. */
export function pathOf(element: Element): Element[] {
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
