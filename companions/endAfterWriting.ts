import { constants } from "node:os";
import { whenRecordsReleased } from "../main/record/appendLock.js";

/**
 * Lets this process finish what it writes to the board when it is told to end, or when nobody reads
 * its answers any more. Coding tools end their programs at any moment, and may be killed themselves.
 * A lock left behind would keep everybody from writing.
 */
export function endAfterWriting(): void {
  const end = async (exitCode: number) => {
    await whenRecordsReleased();
    process.exit(exitCode);
  };
  for (const signal of ["SIGTERM", "SIGINT", "SIGHUP"] as const) {
    process.on(signal, () => end(128 + constants.signals[signal]));
  }
  process.stdout.on("error", () => end(1));
}
