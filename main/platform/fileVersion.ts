import type { BigIntStats } from "node:fs";

/** Differs after each change of the file, except for changes within moments of each other. */
export function fileVersion({ size, mtimeNs, ctimeNs, ino }: BigIntStats): string {
  return [size, mtimeNs, ctimeNs, ino].join();
}

/** A second change within this time may not show in the file's times. */
const SETTLED_AFTER_MS = 2000;

/** Whether any change from now on gives the file another version. Ask before reading the file. */
export function isSettled({ ctimeNs }: BigIntStats): boolean {
  return Date.now() - Number(ctimeNs) / 1e6 >= SETTLED_AFTER_MS;
}
