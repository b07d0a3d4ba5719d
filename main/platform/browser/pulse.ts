import type { ProtocolSession } from "./protocol.js";

const PULSE_MS = 2500;
const PATIENCE_MS = 10_000;

/** Tells once when a page gives no sign for 10 seconds, and again only after it has answered. */
export function watchPulse(session: ProtocolSession, unresponsive: () => void): { stop(): void } {
  let askedAt: number | undefined;
  let told = false;

  function ask(): void {
    askedAt = Date.now();
    const answer = () => {
      askedAt = undefined;
      told = false;
    };
    // A refusal is a sign of life too.
    session.send("Runtime.evaluate", { expression: "0" }).then(answer, answer);
  }
  const timer = setInterval(() => {
    if (askedAt === undefined) return ask();
    if (told || Date.now() - askedAt < PATIENCE_MS) return;
    told = true;
    unresponsive();
  }, PULSE_MS);
  timer.unref();
  return { stop: () => clearInterval(timer) };
}
