import { afterTimeAwake } from "../deadlines.js";
import { attempt } from "./attempt.js";
import type { ProtocolSession } from "./protocol.js";

const PULSE_MS = 2500;
const UNRESPONSIVE_AFTER_MS = 10_000;
const STUCK_AFTER_MS = 30_000;

/**
 * Reports a page that doesn't respond for 10 seconds, and again only after it has responded. After
 * half a minute it stops the script that blocks the page, since a stuck page accepts neither
 * shortcuts nor closing its window. During development it only reports, because the page may have
 * stopped at a breakpoint.
 */
export function watchPulse(
  session: ProtocolSession,
  unresponsive: () => void,
  { freeStuckPage }: { freeStuckPage: boolean },
): { stop(): void } {
  let patience: (() => void)[] = [];
  const endPatience = () => {
    for (const cancel of patience) cancel();
    patience = [];
  };
  const free = () => {
    if (freeStuckPage) attempt(session.send("Runtime.terminateExecution"));
  };

  const timer = setInterval(() => {
    if (patience.length > 0) return;
    patience = [
      afterTimeAwake(UNRESPONSIVE_AFTER_MS, unresponsive),
      afterTimeAwake(STUCK_AFTER_MS, free),
    ];
    // Even a refusal shows that the page responds.
    session.send("Runtime.evaluate", { expression: "0" }).then(endPatience, endPatience);
  }, PULSE_MS);
  timer.unref();
  return {
    stop() {
      clearInterval(timer);
      endPatience();
    },
  };
}
