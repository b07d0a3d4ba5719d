/*
 * Checks with literal inputs how a claimed test count is read, when a return counts as saying
 * nothing, and how several items become one.
 */
import { describe, expect, it } from "vitest";
import { claimedPassText, foldItems, type TowerItem, verdictMissing } from "./sentenceParts.js";

// Only the three words after a number are searched. In the fourth case "passes" is the fourth word
// after "40", so nothing is claimed; "passengers" fails at the word boundary.
it.each([
  ["12/12 tests passed", "claims 12 pass"],
  ["All 1,204 unit tests passed.", "claims 1,204 pass"],
  ["ran 3 / 4 and all pass", "claims 3 pass"],
  ["3 of the 40 tests fail; it passes review", undefined],
  ["5 passengers", undefined],
])("%j: %j", (verdict, claim) => {
  expect(claimedPassText(verdict)).toBe(claim);
});

// A report path is enough to say something, even beside an unfilled placeholder.
it.each([
  ["<verdict>", "", true],
  [" ", null, true],
  ["<verdict>", "reports/a.md", false],
  ["done", "", false],
])("a return with verdict %j and report %j says nothing: %j", (verdict, report, missing) => {
  expect(verdictMissing(verdict, report)).toBe(missing);
});

describe("combines several items into one", () => {
  const item = (name: string, citations: number): TowerItem => ({
    kind: "merge",
    text: name,
    citations: Array.from({ length: citations }, (_, at) => ({ kind: "signal", id: name + at })),
    folded: [{ taskId: name }],
    errata: ["same"],
  });

  it("keeps the first citations, and each erratum once", () => {
    const [folded] = foldItems(
      [item("a", 5), item("b", 6), item("c", 1)],
      (all) => `${all.length}`,
    );
    expect(folded).toMatchObject({ text: "3", errata: ["same"] });
    // Of 5 + 6 + 1 citations the first 8 stay: all of a, three of b, none of c. The folded tasks
    // aren't cut.
    expect(folded?.citations.map(({ id }) => id)).toEqual([
      "a0",
      "a1",
      "a2",
      "a3",
      "a4",
      "b0",
      "b1",
      "b2",
    ]);
    expect(folded?.folded.map(({ taskId }) => taskId)).toEqual(["a", "b", "c"]);
  });
});
