import { readStored, writeStored } from "./storedValues.js";

const KEY = "cv.welcomeSeen";

/**
 * Whether the operator has finished or skipped the first screen. After that, nothing is set up
 * without being asked.
 */
export function isWelcomeSeen(): boolean {
  return readStored(KEY) === "1";
}

export function markWelcomeSeen(): void {
  writeStored(KEY, "1");
}

export function clearWelcomeSeen(): void {
  writeStored(KEY, null);
}
