/*
 * Checks which "Don't do" lines get a warning and which single words count as file paths.
 */
import { expect, test } from "vitest";
import { dontDoWarnings, looksLikeFilePath } from "./dontDoWarnings.js";

test.each([
  ["add a new dependency to the build", null],
  ["ab", /^“ab” is too short/],
  ["ab\ncd", /^“ab”, “cd” are too short/],
  ["add a package", /^“add a package” is only caught word for word/],
  ["touch anything below docs/notes.md please", /^“touch .*” names a file path/],
])("%j: %s", (text, warning) => {
  const given = dontDoWarnings(text);
  if (warning) expect(given).toMatch(warning);
  else expect(given).toBeNull();
});

test.each([
  ["docs/readme.md", true],
  ["“./run”,", true],
  ["~/notes", true],
  ["C:\\x", true],
  ["and/or", false],
  ["readme.md", false],
])("%s names a file: %s", (word, expected) => expect(looksLikeFilePath(word)).toBe(expected));

// The commas are followed by a letter, so none can be stripped from the end. A pattern that tried
// again from each comma would take about 45 billion steps for 300,000 of them.
test("looks for a file's name in a long pasted text without blocking the page for minutes", () => {
  expect(looksLikeFilePath(`${",".repeat(300_000)}x`)).toBe(false);
});
