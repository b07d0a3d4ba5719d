/*
 * Provides a callback that records a visit in the usage data and then goes to the page. A path
 * without an analytics destination is still opened, just not counted.
 */
import { useCallback } from "react";
import {
  analyticsEvents,
  type NavigatedBy,
  navDestination,
} from "../../analytics/analyticsEvents.js";
import { recordUsageEvent } from "../../analytics/usageStore.js";
import { useGoTo } from "../../lib/goTo.js";

/** Opens a page of the console and counts the visit. */
export function useOpenPlace(): (path: string, via: NavigatedBy) => void {
  const goTo = useGoTo();
  return useCallback(
    (path, via) => {
      const destination = navDestination(path);
      if (destination) recordUsageEvent(analyticsEvents.navOpened(destination, via));
      goTo(path);
    },
    [goTo],
  );
}
