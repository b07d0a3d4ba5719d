import { attempt } from "./attempt.js";
import type { ProtocolSession } from "./protocol.js";

/**
 * Counts unanswered requests and not time, because after the computer was asleep the page isn't
 * stuck.
 */
const PULSE_MS = 2500;
const UNRESPONSIVE_AFTER = 4;
const STUCK_AFTER = 12;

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
  let unanswered = 0;

  const timer = setInterval(() => {
    if (unanswered === 0) {
      const answered = () => {
        unanswered = 0;
      };
      // Even a refusal shows that the page responds.
      session.send("Runtime.evaluate", { expression: "0" }).then(answered, answered);
    }
    unanswered += 1;
    if (unanswered === UNRESPONSIVE_AFTER + 1) unresponsive();
    if (unanswered === STUCK_AFTER + 1 && freeStuckPage) {
      attempt(session.send("Runtime.terminateExecution"));
    }
  }, PULSE_MS);
  timer.unref();
  return { stop: () => clearInterval(timer) };
}
