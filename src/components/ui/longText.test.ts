/*
 * Checks that `piecesOf` cuts a long text into more than three pieces that join to the same text.
 * The `a` shifts the emoji to odd positions, so a cut at an even one would break a pair.
 */
import { expect, it } from "vitest";
import { piecesOf } from "./LongText.js";

it.each([
  ["short lines", "x\n".repeat(5000), true],
  ["one line", "W".repeat(9001), false],
  ["pairs", `a${"😀".repeat(4000)}`, false],
])("splits %s without losing anything", (_, text, endsLines) => {
  const pieces = piecesOf(text).map(({ piece }) => piece);
  expect(pieces.length).toBeGreaterThan(3);
  expect(pieces.join("")).toBe(text);
  expect(pieces.every((piece) => piece.isWellFormed())).toBe(true);
  expect(pieces.every((piece) => piece.endsWith("\n"))).toBe(endsLines);
});
