/*
 * Checks that a note about an ended holder is cut to its reason, that "here" adds a remark about
 * this computer, and that other notes are only trimmed.
 */
import { expect, it } from "vitest";
import { lockNoteText } from "./writeBlocked.js";

it.each([
  ["holder process is not running — its lease predates this boot", "Its lease predates this boot."],
  [
    "Holder process is not running here (the lease names no host — do not clear)",
    "Checked on this computer only. The lease names no host — do not clear.",
  ],
  ["holder process is not running", ""],
  [" holder process is alive — pid 7 ", "holder process is alive — pid 7"],
])("%j reads %j", (note, text) => {
  expect(lockNoteText(note)).toBe(text);
});
