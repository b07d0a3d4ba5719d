import { type RefObject, useEffect } from "react";
import { focusNear, pathOf } from "./focusPlaces.js";

/**
 * An act often replaces the very button that began it. The focus then goes on to what is nearest, so
 * that a chain of acts needs no mouse. A key that is held down doesn't go on with it: it would
 * confirm a question that nobody has read.
 */
export function useKeptFocus(place: RefObject<HTMLElement | null>): void {
  useEffect(() => {
    const container = place.current;
    if (!container) return;
    let path: readonly Element[] = [];
    const notice = ({ target }: FocusEvent) => {
      const isInside = target instanceof Element && container.contains(target);
      path = isInside ? pathOf(target).filter((element) => container.contains(element)) : [];
    };
    const leave = () => {
      // He pressed beside everything, perhaps to select a text.
      if (document.activeElement === document.body) path = [];
    };
    const observer = new MutationObserver(() => {
      if (path[0]?.isConnected !== false || document.activeElement !== document.body) return;
      // Whoever reads what has come is not led away from its beginning.
      path.some((element) => element.isConnected && focusNear([element], { preventScroll: true }));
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
