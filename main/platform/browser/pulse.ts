import type { ProtocolSession } from "./protocol.js";

const PULSE_MS = 10_000;

/** Tells once when a page gives no sign for 10 seconds, and again after it has answered since. */
export function watchPulse(session: ProtocolSession, unresponsive: () => void): { stop(): void } {
  let answered = true;
  let told = false;
  const timer = setInterval(() => {
    if (!answered) {
      if (!told) unresponsive();
      told = true;
      return;
    }
    told = false;
    answered = false;
    const answer = () => {
      answered = true;
    };
    // A refusal is a sign of life too.
    session.send("Runtime.evaluate", { expression: "0" }).then(answer, answer);
  }, PULSE_MS);
  timer.unref();
  return { stop: () => clearInterval(timer) };
}
