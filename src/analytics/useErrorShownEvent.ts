import { useEffect } from "react";
import { analyticsEvents, type ErrorKind, type ErrorSurface } from "./analyticsEvents.js";
import { recordUsageEvent } from "./usageStore.js";

/** Counts an error each time it appears. */
export function useErrorShownEvent(
  surface: ErrorSurface,
  kind: ErrorKind,
  isShowing: boolean,
): void {
  // biome-ignore lint/correctness/useExhaustiveDependencies: another name isn't another failure
  useEffect(() => {
    if (isShowing) recordUsageEvent(analyticsEvents.errorShown({ surface, kind }));
  }, [isShowing]);
}
