import { type RefObject, useEffect } from "react";
import { focusNear } from "./focusPlaces.js";

/**
 * When an action removes the button that started it, the keyboard focus goes to what takes the
 * button's place, also if that comes later. A neighbour never gets it, since the next key press would
 * do something else. A held-down Enter key doesn't press the next button either: it would confirm a
 * question that nobody has read.
 */
export function useKeptFocus(place: RefObject<HTMLElement | null>): void {
  useEffect(() => {
    const container = place.current;
    if (!container) return;
    let focused: Element | null = null;
    /** Has the focus while nothing has taken the place. */
    let region: Element | null = null;
    /** The browser keeps it where the focused element stood, whatever is removed around it. */
    const spot = document.createRange();
    const arrived = new Set<Node>();
    const isLost = () => {
      const { activeElement, body } = document;
      return activeElement === body || activeElement === region;
    };
    const notice = ({ target }: FocusEvent) => {
      if (target === region) return;
      focused = target instanceof Element && container.contains(target) ? target : null;
      region = null;
      arrived.clear();
      if (focused) spot.selectNode(focused);
    };
    const leave = () => {
      // The operator clicked on something that can't be focused, perhaps to select text.
      if (isLost()) focused = null;
    };
    const observer = new MutationObserver((changes) => {
      if (focused?.isConnected !== false || !isLost()) return;
      for (const { addedNodes } of changes) for (const node of addedNodes) arrived.add(node);
      if (focusTaker(spot, arrived) || region) return;
      region = regionAround(spot, container);
      focusIn(region);
    });
    const ignoreHeldKey = (event: KeyboardEvent) => {
      const { key, repeat, target } = event;
      if (repeat && key === "Enter" && target instanceof HTMLButtonElement) event.preventDefault();
    };
    container.addEventListener("keydown", ignoreHeldKey);
    document.addEventListener("focusin", notice);
    document.addEventListener("pointerup", leave);
    observer.observe(container, { childList: true, subtree: true });
    return () => {
      container.removeEventListener("keydown", ignoreHeldKey);
      document.removeEventListener("focusin", notice);
      document.removeEventListener("pointerup", leave);
      observer.disconnect();
    };
  }, [place]);
}

/** Doesn't scroll, so that the operator can read the new content from its beginning. */
const QUIETLY: FocusOptions = { preventScroll: true };

/** Focuses the first control that has arrived at the place, if there is one. */
function focusTaker({ startContainer, startOffset }: Range, arrived: ReadonlySet<Node>): boolean {
  const { childNodes, lastChild } = startContainer;
  let node: Node | null = childNodes[startOffset] ?? null;
  // In a list, the next row takes the place.
  if (isList(startContainer)) return focusIn(node ?? lastChild);
  for (; node && arrived.has(node); node = node.nextSibling) if (focusIn(node)) return true;
  return false;
}

function isList(node: Node): boolean {
  return node instanceof Element && node.matches("ul, ol");
}

function focusIn(node: Node | null): boolean {
  return node instanceof Element && focusNear([node], QUIETLY);
}

/** The nearest element around the place that can have the focus itself. */
function regionAround({ startContainer }: Range, container: Element): Element | null {
  const region = startContainer instanceof Element && startContainer.closest("[tabindex]");
  return region && container.contains(region) ? region : null;
}
