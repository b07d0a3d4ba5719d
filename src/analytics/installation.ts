import { readStored, writeStored } from "../lib/storedValues.js";
import { minutesBucket } from "./buckets.js";

const INSTALLED_AT_KEY = "cv.installedAt";
const FIRST_RUN_KEY = "cv.analytics.firstRunAt";

/** When this installation was first started, in milliseconds. */
export function ensureInstalledAt(now = Date.now()): number {
  return storedTime(INSTALLED_AT_KEY) ?? noteTime(INSTALLED_AT_KEY, now);
}

type FirstRunMark =
  | { isFirstRun: false }
  | {
      isFirstRun: true;
      /** A range, as it is sent. */
      minutesSinceInstall: string;
    };

/** Distinguishes the first start of a supervised run from later ones. */
export function firstRunMark(now = Date.now()): FirstRunMark {
  if (storedTime(FIRST_RUN_KEY) !== undefined) return { isFirstRun: false };
  noteTime(FIRST_RUN_KEY, now);
  const minutes = Math.max(0, now - ensureInstalledAt(now)) / 60_000;
  return { isFirstRun: true, minutesSinceInstall: minutesBucket(minutes) };
}

export function storedTime(key: string): number | undefined {
  const time = Number(readStored(key));
  return Number.isFinite(time) && time > 0 ? time : undefined;
}

function noteTime(key: string, now: number): number {
  writeStored(key, String(now));
  return now;
}
