import { type RefObject, useEffect, useRef } from "react";
import { focusableElements } from "../../lib/focusable.js";
import { focusNear, pathOf } from "../../lib/focusPlaces.js";
import { ignoreRepeated, pressedByMouse } from "../../lib/presses.js";

/**
 * The elements that last had the focus, newest first, each with its ancestors. The element that
 * opened a dialog may no longer exist when it closes, for example a menu item or a removed row.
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

export const isTextField = (element: Element) => element.matches("input, textarea");

/**
 * Leads the operator to a control. After a click he may read on with the space bar, so the text of the
 * drawer gets the focus then: a button would be pressed by that. He can write in a field at once.
 */
export function leadTo(control: HTMLElement): void {
  // Also brings it in sight.
  control.focus();
  if (pressedByMouse() && !isTextField(control))
    textAround(control)?.focus({ preventScroll: true });
}

const textAround = (element: Element) =>
  element.closest(".drawer")?.querySelector<HTMLElement>(".body");

/**
 * Keeps the focus on the text of a drawer when a button in it is clicked. Otherwise the space bar
 * would press that button again. The Tab key goes on from there.
 */
export function useFocusOnText(place: RefObject<HTMLElement | null>): void {
  useEffect(() => {
    const text = place.current;
    if (!text) return;
    let clicked: HTMLElement | null = null;
    const click = (event: MouseEvent) => {
      clicked = event.target instanceof Element ? event.target.closest("a, button, summary") : null;
      if (!clicked) return;
      event.preventDefault();
      text.focus({ preventScroll: true });
    };
    const goOn = ({ key, target }: KeyboardEvent) => {
      if (target !== text) return;
      if (key === "Tab") clicked?.focus({ preventScroll: true });
      // The browser turns over as much as is in sight, and would skip what is behind such a part.
      if (key === " " || key === "PageDown") {
        text.style.setProperty("--covered", `${coveredBelow(text)}px`);
      }
    };
    text.addEventListener("mousedown", click);
    text.addEventListener("keydown", goOn);
    return () => {
      text.removeEventListener("mousedown", click);
      text.removeEventListener("keydown", goOn);
    };
  }, [place]);
}

/** How much of a text is behind the parts that stay at its lower edge while it scrolls. */
function coveredBelow(text: HTMLElement): number {
  const { left, bottom, width } = text.getBoundingClientRect();
  let top = bottom;
  for (;;) {
    let part = document.elementFromPoint(left + width / 2, top - 1);
    while (part && part !== text && getComputedStyle(part).position !== "sticky") {
      part = part.parentElement;
    }
    const next = part && part !== text ? part.getBoundingClientRect().top : top;
    if (next >= top) return bottom - top;
    top = next;
  }
}

export interface LayerFocus {
  /** Gets the focus first, in place of the first field. */
  begin?: ((layer: HTMLElement) => HTMLElement) | undefined;
  /** Gets the focus afterwards, in place of the element that opened the dialog. */
  end?: (() => HTMLElement | null) | undefined;
}

/**
 * Controls the focus of a dialog or drawer. It begins in the first field or, without one, on the
 * first control, and after a click on the text of a drawer. Afterwards it returns to the element that
 * opened the dialog, or to the nearest remaining one.
 */
export function useLayerFocus({ begin, end }: LayerFocus = {}) {
  const before = useRef(visited);
  return {
    onInteractOutside: ignoreRepeated,
    onOpenAutoFocus(event: Event): void {
      before.current = visited;
      const layer = event.currentTarget;
      if (!(layer instanceof HTMLElement)) return;
      const field =
        begin?.(layer) ??
        layer.querySelector<HTMLElement>(FIELDS) ??
        (pressedByMouse() && textAround(layer));
      if (!field) return;
      event.preventDefault();
      leadTo(field);
      if (field instanceof HTMLTextAreaElement || field instanceof HTMLInputElement) {
        goToEnd(field);
      }
    },
    onCloseAutoFocus(event: Event): void {
      event.preventDefault();
      // A newer dialog or the operator may have moved the focus meanwhile.
      if (document.activeElement && document.activeElement !== document.body) return;
      const place = end?.();
      if (place) {
        place.focus();
        return;
      }
      if (!before.current.some((path) => focusNear(path))) {
        focusableElements(document.body)[0]?.focus();
      }
      if (document.activeElement instanceof HTMLElement) leadTo(document.activeElement);
    },
  };
}

/** The operator goes on where the text ends that he left there. */
export function goToEnd(field: HTMLTextAreaElement | HTMLInputElement | null): void {
  if (!field) return;
  const { selectionStart, selectionEnd, value } = field;
  // An example is selected, so that typing replaces it. Only fields for text have a selection.
  if (selectionStart === null || selectionStart !== selectionEnd) return;
  field.setSelectionRange(value.length, value.length);
}

const FIELDS =
  "input:not([type=hidden], :disabled), textarea:not(:disabled), select:not(:disabled), [role=combobox]";
