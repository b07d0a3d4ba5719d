import { runInThisContext } from "node:vm";
import { errorCodeOf } from "../../main/platform/heldFiles.js";

export class TooSlowError extends Error {}

/**
 * Ends the work, whatever it is busy with, once its time is up. No timer could: a pattern that runs
 * away never lets one go off. The work must be done when it returns.
 */
export function withinTime<Result>(timeLimitMs: number, work: () => Result): Result {
  const slot = `work of ${process.pid} at ${performance.now()}`;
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
