/*
 * Checks counted nouns, clipping to a limit and the names taken from the end of a path.
 */
import { expect, test } from "vitest";
import { lastTwoPathParts, pathName } from "./pathName.js";
import { clipOneLine, countNoun } from "./shortTexts.js";

test("counts and clips", () => {
  expect([countNoun(1, "lane"), countNoun(0, "lane"), countNoun(2, "copy", "copies")]).toEqual([
    "1 lane",
    "0 lanes",
    "2 copies",
  ]);
  // White space is collapsed before measuring: nine characters become five, so nothing is cut. In
  // the next case "…" takes one of the five places.
  expect(clipOneLine(" a  b\n c ", 5)).toBe("a b c");
  expect(clipOneLine("abcdef", 5)).toBe("abcd…");
  expect(clipOneLine(null, 5)).toBe("");
});

test.each([
  ["a path of Windows", "C:\\work\\repo\\", "repo", "work/repo"],
  ["the top folder", "/", "", "/"],
  ["300,000 slashes", `${"/".repeat(300_000)}copy`, "copy", "copy"],
])("names %s", (_case, path, name, end) => {
  expect([pathName(path), lastTwoPathParts(path)]).toEqual([name, end]);
});
