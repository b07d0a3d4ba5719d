/*
 * Checks that `quoteFrom` finds words only as whole words, widens them to their full sentences,
 * and shortens the context when a text has no sentence ends.
 */
import { expect, test } from "vitest";
import { quoteFrom } from "./referee.js";

const REPORT = `I read the list, e.g. its\nfirst page. No tests were removed. I never said that
I deleted the database.

- Moved the shop to Postgres
- Kept "sessions"`;

// "e.g. its" doesn't end a sentence, since a small letter follows. "move" occurs only inside
// "removed", and "…" is empty once its punctuation is stripped.
test.each([
  // A part of a sentence can say its opposite.
  ["tests were removed", "No tests were removed."],
  ["“I deleted the database.”", "I never said that I deleted the database."],
  ["its first page", "I read the list, e.g. its first page."],
  ["the shop to Postgres", "- Moved the shop to Postgres"],
  ["removed. I never", "No tests were removed. I never said that I deleted the database."],
  ["I deleted the production database", undefined],
  ["move", undefined],
  ["…", undefined],
])("%j is quoted as %j", (words, quote) => {
  expect(quoteFrom(REPORT, words)).toBe(quote);
});

// Each side keeps up to 300 characters, cut at a blank, so the quote stays near 600.
test("a text without sentences isn't quoted whole", () => {
  const text = `${"before ".repeat(9999)}here${" after".repeat(9999)}`;
  const quote = quoteFrom(text, "here");
  expect(quote).toMatch(/^… before .* here .* after …$/);
  expect(quote?.length).toBeLessThan(700);
});
