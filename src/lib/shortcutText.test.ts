/*
 * Passes each user agent in explicitly, so the result doesn't depend on where the test runs; only
 * "Macintosh" leads to "Cmd".
 */
import { expect, test } from "vitest";
import { shortcutText } from "./shortcutText.js";

test.each([
  ["Mozilla/5.0 (Macintosh; Intel Mac OS X 10_15_7) AppleWebKit/537.36", "Cmd+N"],
  ["Mozilla/5.0 (Windows NT 10.0; Win64; x64) AppleWebKit/537.36", "Ctrl+N"],
  ["Mozilla/5.0 (X11; Linux x86_64) AppleWebKit/537.36", "Ctrl+N"],
])("in %s the shortcut is %s", (userAgent, text) => {
  expect(shortcutText("N", userAgent)).toBe(text);
});
