import { useSyncExternalStore } from "react";

type RailLayout = "icons" | "full";

/** The style sheets change to the narrow layout at the same width. */
const NARROW = "(max-width: 1099px)";

export function useRailLayout(): RailLayout {
  return useSyncExternalStore(subscribe, currentLayout);
}

function currentLayout(): RailLayout {
  return window.matchMedia?.(NARROW).matches ? "icons" : "full";
}

function subscribe(changed: () => void): () => void {
  const query = window.matchMedia?.(NARROW);
  query?.addEventListener("change", changed);
  return () => query?.removeEventListener("change", changed);
}
