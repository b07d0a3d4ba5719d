import { runInThisContext } from "node:vm";
import { errorCodeOf } from "../../main/platform/heldFiles.js";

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
