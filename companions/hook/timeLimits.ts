import { runInThisContext } from "node:vm";
import { errorCodeOf } from "../../main/platform/heldFiles.js";

/** How long the guard may judge one call. After that it asks the operator. */
export const JUDGING_MS = 5000;
/** How much of this the board's own rules may take. */
export const OWN_RULES_MS = 1000;

export class TooSlowError extends Error {}

let count = 0;

/**
 * Runs synchronous work and stops it when the time is up. A timer couldn't do that, because a slow
 * regular expression blocks all timers.
 */
export function withinTime<Result>(timeLimitMs: number, work: () => Result): Result {
  const slot = `work ${++count} of ${process.pid}`;
  Reflect.set(globalThis, slot, work);
  try {
    return runInThisContext(`globalThis[${JSON.stringify(slot)}]()`, { timeout: timeLimitMs });
  } catch (error) {
    if (errorCodeOf(error) !== "ERR_SCRIPT_EXECUTION_TIMEOUT") throw error;
    throw new TooSlowError(`not done within ${timeLimitMs / 1000} s`);
  } finally {
    Reflect.deleteProperty(globalThis, slot);
  }
}
