import { useRef } from "react";
import { focusableElements } from "../../lib/focusable.js";
import { focusNear, pathOf } from "../../lib/focusPlaces.js";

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

export interface LayerFocus {
  /** Gets the focus first, in place of the first field. */
  begin?: ((layer: HTMLElement) => HTMLElement) | undefined;
  /** Gets the focus afterwards, in place of the element that opened the dialog. */
  end?: (() => HTMLElement | null) | undefined;
}

/**
 * Controls the focus of a dialog or drawer. It begins in the first field or, without one, on the
 * first control. Afterwards it returns to the element that opened the dialog, or to the nearest
 * remaining one.
 */
export function useLayerFocus({ begin, end }: LayerFocus = {}) {
  const before = useRef(visited);
  return {
    onOpenAutoFocus(event: Event): void {
      document.addEventListener("mousedown", keepFocus, { capture: true, once: true });
      before.current = visited;
      const layer = event.currentTarget;
      if (!(layer instanceof HTMLElement)) return;
      const field = begin?.(layer) ?? layer.querySelector<HTMLElement>(FIELDS);
      if (!field) return;
      event.preventDefault();
      field.focus();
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
      for (const path of before.current) if (focusNear(path)) return;
      focusableElements(document.body)[0]?.focus();
    },
  };
}

/** The operator goes on where the text ends that he left there. */
function goToEnd(field: HTMLTextAreaElement | HTMLInputElement): void {
  const { selectionStart, selectionEnd, value } = field;
  // An example is selected, so that typing replaces it. Only fields for text have a selection.
  if (selectionStart === null || selectionStart !== selectionEnd) return;
  field.setSelectionRange(value.length, value.length);
}

/** Many people double-click each button. The second half would take the focus out of the layer. */
function keepFocus(event: MouseEvent): void {
  if (event.detail > 1) event.preventDefault();
}

const FIELDS =
  "input:not([type=hidden], :disabled), textarea:not(:disabled), select:not(:disabled), [role=combobox]";
