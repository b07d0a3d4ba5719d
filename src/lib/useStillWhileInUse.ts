import { type RefObject, useLayoutEffect, useState } from "react";

const RETRY_MS = 250;

/**
 * Returns how a panel is arranged, and waits with a new arrangement while the operator is writing in
 * the panel or in a dialog, or holds a button down. What he uses would be replaced under his hands.
 */
export function useStillWhileInUse<Arrangement>(
  wanted: Arrangement,
  panel: RefObject<HTMLElement | null>,
): Arrangement {
  const [shown, setShown] = useState(wanted);
  useLayoutEffect(() => {
    if (shown === wanted) return;
    const change = () => isInUse(panel.current) || setShown(wanted);
    change();
    const timer = setInterval(change, RETRY_MS);
    return () => clearInterval(timer);
  }, [shown, wanted, panel]);
  return shown;
}

function isInUse(panel: HTMLElement | null): boolean {
  const used = panel?.querySelector(":is(textarea, input):focus, button:active");
  return Boolean(used ?? document.querySelector("[aria-modal=true]"));
}
