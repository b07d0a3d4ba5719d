import { useRef } from "react";
import { focusableElements } from "../../lib/focusable.js";
import { focusNear, pathOf } from "../../lib/focusPlaces.js";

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

export interface LayerFocus {
  /** Instead of the first field. */
  begin?: ((layer: HTMLElement) => HTMLElement) | undefined;
  /** Instead of what opened the layer. */
  end?: (() => HTMLElement | null) | undefined;
}

/**
 * Where a layer's focus begins and where it goes afterwards. It begins in the first field, or else
 * on the first control, and returns to what opened the layer or to what is left around it.
 */
export function useLayerFocus({ begin, end }: LayerFocus = {}) {
  const before = useRef(visited);
  return {
    onOpenAutoFocus(event: Event): void {
      before.current = visited;
      const layer = event.currentTarget;
      if (!(layer instanceof HTMLElement)) return;
      const field = begin?.(layer) ?? layer.querySelector<HTMLElement>(FIELDS);
      if (!field) return;
      event.preventDefault();
      field.focus();
    },
    onCloseAutoFocus(event: Event): void {
      event.preventDefault();
      // A newer layer, or the operator, may have taken the focus in the meantime.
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

const FIELDS =
  "input:not([type=hidden], :disabled), textarea:not(:disabled), select:not(:disabled), [role=combobox]";
