/*
 * Checks that cleaning applies alike to message and secrets, and comes before shortening.
 */
import { expect, test } from "vitest";
import { serviceWords } from "./serviceWords.js";

test.each([
  ["one\r\ntwo\u2028three", "one two three"],
  ["\u202Eright to left", "right to left"],
  ["$& abcd abc abcd", "$& [redacted] abc [redacted]"],
  ["a\u200Bb\u200Bc\u200Bd", "[redacted]"],
  ["p  w\u{1F511}\uFE0F", "[redacted]"],
])("%j is shown and kept as %j", (said, words) => {
  // `abc` stays because it has fewer than four characters.
  expect(serviceWords(said, ["abcd", "abc", null, "p  w\u{1F511}\uFE0F"])).toBe(words);
});

test("secrets are removed before a long text is cut", () => {
  // The token starts after 971 characters, so cutting to 999 first would leave 28 unrecognised
  // letters of it.
  const token = "t".repeat(50);
  const words = serviceWords(`${"x".repeat(970)} ${token} ${"y".repeat(4_000_000)}`, [token]);
  expect(words).toHaveLength(1000);
  expect(words).toMatch(/^x+ \[redacted\] y+…$/);
});
