import { useEffect } from "react";
import { analyticsEvents, type ErrorKind, type ErrorSurface } from "./analyticsEvents.js";
import { recordUsageEvent } from "./usageStore.js";

/** Counts an error each time it appears. */
export function useErrorShownEvent(
  surface: ErrorSurface,
  kind: ErrorKind,
  isShowing: boolean,
): void {
  // biome-ignore lint/correctness/useExhaustiveDependencies: only a new failure counts, not a changed name
  useEffect(() => {
    if (isShowing) recordUsageEvent(analyticsEvents.errorShown({ surface, kind }));
  }, [isShowing]);
}
