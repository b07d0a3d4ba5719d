import { type RefObject, useEffect } from "react";
import { focusNear, pathOf } from "./focusPlaces.js";

/**
 * Keeps the keyboard focus nearby when an action removes the button that started it, so that
 * several actions in a row need no mouse. A held-down Enter key doesn't press the next button: it
 * would confirm a question that nobody has read.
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
      // The operator clicked on something that can't be focused, perhaps to select text.
      if (document.activeElement === document.body) path = [];
    };
    const observer = new MutationObserver(() => {
      if (path[0]?.isConnected !== false || document.activeElement !== document.body) return;
      // Doesn't scroll, so that the operator can read the new content from its beginning.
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
