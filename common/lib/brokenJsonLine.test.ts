import { expect, test } from "vitest";
import { brokenJsonLine } from "./brokenJsonLine.js";

test.each([
  ["a comment", '{\n  "a": [1, {}], // why\n  "b": 2\n}', 2],
  ["a missing comma", '\n{\n  "a": "x\\"y"\n  "b": 2\n}', 4],
  ["a comma too many", '{\n  "a": [\n    -1.5e3,\n  ]\n}', 4],
  ["a name without quotes", '{\n  "a": null,\n  b: 2\n}', 3],
  ["a missing bracket", '{\n  "a": {"b": true}\n', 3],
  ["a text behind the end", "[]\n[]", 2],
  ["a byte-order mark", "\ufeff{}", 1],
  ["endless brackets", "[".repeat(1e6), 1],
])("finds %s", (_what, text, line) => {
  expect(brokenJsonLine(text)).toBe(line);
});
