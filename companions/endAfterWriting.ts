import { constants } from "node:os";
import { whenRecordsReleased } from "../main/record/appendLock.js";

/**
 * Lets this process finish what it writes to the board when it is told to end. Coding tools end
 * their programs at any moment, and a lock left behind would keep everybody from writing.
 */
export function endAfterWriting(): void {
  for (const signal of ["SIGTERM", "SIGINT", "SIGHUP"] as const) {
    process.on(signal, async () => {
      await whenRecordsReleased();
      process.exit(128 + constants.signals[signal]);
    });
  }
}
