/*
 * Runs isWorkReport over a table of texts: three bare progress reports must be recognised, and
 * instructions, a described change and an empty text must not.
 */
import { expect, test } from "vitest";
import { isWorkReport } from "./workReports.js";

test.each([
  ["All 14 tests pass, ready for review", true],
  ["TASK-0003 done.", true],
  ["The work is complete and all checks are green", true],
  ["Test all inputs on the server", false],
  ["Review all tasks by hand", false],
  ["Pass the token in a header", false],
  ["Moved the sessions to a queue, done", false],
  ["", false],
])("%j only reports progress: %s", (text, isReport) => {
  expect(isWorkReport(text)).toBe(isReport);
});
