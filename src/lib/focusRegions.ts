import { useEffect } from "react";
import { focusableElements } from "./focusable.js";

/** The areas of the window that F6 moves between, in this order. */
const FOCUS_REGIONS = ["rail", "content", "drawer"] as const;
type FocusRegion = (typeof FOCUS_REGIONS)[number];

/**
 * F6 moves the focus to the next area and Shift+F6 to the previous one. In an open dialog the focus
 * stays there.
 */
export function useFocusRegionCycling(): void {
  useEffect(() => {
    document.addEventListener("keydown", cycleFocusRegions);
    return () => document.removeEventListener("keydown", cycleFocusRegions);
  }, []);
}

function cycleFocusRegions(event: KeyboardEvent): void {
  // `defaultPrevented` isn't checked: the window already prevents the browser's own shortcuts.
  if (event.key !== "F6" || event.altKey || event.ctrlKey || event.metaKey) return;
  const focused = document.activeElement;
  const modal = topmostModal();
  if (modal) {
    event.preventDefault();
    if (!enclosingModal(focused)) (focusableElements(modal)[0] ?? modal).focus();
    return;
  }
  const next = nextFocusRegion(focusRegionOf(focused), presentFocusRegions(), event.shiftKey);
  if (!next) return;
  event.preventDefault();
  focusRegion(next);
}

function focusRegionOf(element: Element | null): FocusRegion | null {
  const name = element?.closest("[data-focus-region]")?.getAttribute("data-focus-region");
  return FOCUS_REGIONS.find((region) => region === name) ?? null;
}

function presentFocusRegions(): FocusRegion[] {
  return FOCUS_REGIONS.filter((region) => elementOf(region));
}

function nextFocusRegion(
  current: FocusRegion | null,
  present: readonly FocusRegion[],
  backwards: boolean,
): FocusRegion | null {
  const step = backwards ? -1 : 1;
  const at = current ? present.indexOf(current) : -1;
  if (at < 0) return present.at(backwards ? -1 : 0) ?? null;
  return present[(at + step + present.length) % present.length] ?? null;
}

function focusRegion(region: FocusRegion): void {
  const element = elementOf(region);
  if (element) (focusableElements(element)[0] ?? element).focus();
}

function elementOf(region: FocusRegion): HTMLElement | null {
  return document.querySelector<HTMLElement>(`[data-focus-region="${region}"]`);
}

const MODAL = '[aria-modal="true"]:not([data-focus-region])';

function enclosingModal(element: Element | null): Element | null {
  return element?.closest(MODAL) ?? null;
}

/** The dialog opened last. Layers are added to the document in the order in which they open. */
function topmostModal(): HTMLElement | null {
  return [...document.querySelectorAll<HTMLElement>(MODAL)].at(-1) ?? null;
}
