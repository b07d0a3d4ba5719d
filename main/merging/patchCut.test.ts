/*
 * Feeds made-up patches to `cutPatch` in pieces of a given size and checks the text and `isCut`
 * that come out.
 */
import { expect, it } from "vitest";
import { cutPatch } from "./patchCut.js";

/**
 * Each "é" takes two bytes, so pieces of 1 or 7 bytes split characters, which must be joined
 * again.
 */
const fileOf = (name: string, lines: number) =>
  `diff --git a/${name} b/${name}\n--- a/${name}\n+++ b/${name}\n@@ -0,0 +${lines} @@\n${"+é\n".repeat(lines)}`;

function shownOf(patch: string, most: number, pieceLength = 1000) {
  const cut = cutPatch(most);
  const bytes = Buffer.from(patch);
  for (let at = 0; at < bytes.length; at += pieceLength) {
    cut.add(bytes.subarray(at, at + pieceLength));
  }
  return cut.end();
}

it("leaves a patch as it is that fits, in whatever pieces it comes", () => {
  const patch = fileOf("a", 10) + fileOf("b", 20);
  for (const pieceLength of [1, 7, 1000]) {
    expect(shownOf(patch, 1000, pieceLength)).toMatchObject({ text: patch, isCut: false });
  }
});

// The short files have 80 characters each, which leaves 3,840 of the 4,000 to `b`.
it("cuts only the long file among short ones", () => {
  const short = [fileOf("a", 10), fileOf("c", 10)];
  const { text, isCut } = shownOf(short.join(fileOf("b", 5000)), 4000);
  expect(isCut).toBe(true);
  expect(text.split(/… [\d,]+ more lines of b\n/)).toEqual([
    expect.stringContaining(short[0] ?? ""),
    short[1],
  ]);
});

// Each file is granted at least 1,000 characters, so ten fit into 10,000 and 19,990 are only
// counted.
it("shows whole beginnings of the first files when there are very many", () => {
  const patch = Array.from({ length: 20_000 }, (_, n) => fileOf(`${n}`, 500)).join("");
  const { text } = shownOf(patch, 10_000, 64 * 1024);
  expect(text.match(/^diff --git/gm)).toHaveLength(10);
  expect(text).toMatch(/\n… 19,990 more files\n$/);
});
