import { attempt } from "./attempt.js";
import type { ProtocolSession } from "./protocol.js";

/** Patience is counted in pulses, not by the clock: a machine that slept has no page that hangs. */
const PULSE_MS = 2500;
const UNRESPONSIVE_AFTER = 4;
const STUCK_AFTER = 12;

/**
 * Tells once when a page gives no sign for 10 seconds, and again only after it has answered. After
 * half a minute it stops the script that keeps the page busy: a page that hangs takes neither
 * shortcuts nor the closing of its window. While the application is developed it may be a
 * breakpoint, so there it only tells.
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
      // A refusal is a sign of life too.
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
