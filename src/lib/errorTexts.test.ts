/*
 * Checks how a thrown error becomes a sentence for the operator, and which answers carry a
 * warning. `thrown` puts the bridge's prefix before the error's own text, so those cases need the
 * prefix stripped first; the others start from a bare string or error.
 */
import { expect, test } from "vitest";
import { remoteErrorPrefix } from "../../common/bridge.js";
import { cleanIpcError, sentenceText, writeWarningOf } from "./errorTexts.js";

/** The error that the page receives when the main process throws this one. */
const thrown = (error: unknown, channel = "board:appendPacketEvent") =>
  new Error(`${remoteErrorPrefix(channel)}${error}`);

// For `launchAgent: unknown agent kim`, the bridge prefix goes first, then `Error: `, then the
// function name, and a full stop is added.
test.each([
  [thrown(new Error("disk full")), "disk full."],
  [thrown(new TypeError("Gone!")), "Gone!"],
  [thrown(new Error("launchAgent: unknown agent kim")), "unknown agent kim."],
  [" Error:  no board… ", "no board…"],
  [new Error(""), ""],
  [thrown(new Error("ENOSPC: no space left on device, write")), "The disk is full."],
  [
    "event append lock is busy at /b/x; y/events.jsonl.append.lock; refusing to race another writer",
    "Another program is writing to the board’s record.",
  ],
  [
    thrown(new Error("EPERM: operation not permitted, rename '/b/a.tmp' -> '/b/a.md'")),
    "Ostrand has no access to /b/a.tmp.",
  ],
])("shows the error %s as: %j", (error, sentence) => {
  expect(sentenceText(error)).toBe(sentence);
});

test("shows an error prefix without a message as it is, and nothing for no text", () => {
  const wrapper = remoteErrorPrefix("run:start");
  // Stripping leaves nothing here, so the trimmed input is returned instead of an empty message.
  expect(cleanIpcError(` ${wrapper}`)).toBe(wrapper.trim());
  expect(cleanIpcError(null)).toBeNull();
});

// Trimming only decides whether a warning is blank; the text itself keeps its spaces.
test.each([
  [{ warning: " Saved, but late. " }, " Saved, but late. "],
  [{ warning: "  " }, undefined],
  [{ warning: 3 }, undefined],
  [undefined, undefined],
])("reads from %j the warning %j", (answer, warning) => {
  expect(writeWarningOf(answer)).toBe(warning);
});
