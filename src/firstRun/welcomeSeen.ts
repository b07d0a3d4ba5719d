import { readStored, writeStored } from "../lib/storedValues.js";

const KEY = "cv.welcomeSeen";

/** The operator went through the first screen, or past it: nothing is set up unasked any more. */
export function isWelcomeSeen(): boolean {
  return readStored(KEY) === "1";
}

export function markWelcomeSeen(): void {
  writeStored(KEY, "1");
}

export function clearWelcomeSeen(): void {
  writeStored(KEY, null);
}
