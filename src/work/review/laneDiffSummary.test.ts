/*
 * Tests the summary of a diff with changes and of an empty one.
 */
import { expect, test } from "vitest";
import { laneDiffOf } from "../../lanes/testing/laneDiffOf.js";
import { laneDiffSummary } from "./laneDiffSummary.js";

test("summarizes a change with git's own numbers", () => {
  // The stat holds two summary lines: 3 deletions and 1 insertion add up to +1 −3. The file count
  // comes from the list of files, so one file stays one.
  const diff = laneDiffOf({
    stat: " a.ts | 3 ---\n 1 file changed, 3 deletions(-)\n a.ts | 1 +\n 1 file changed, 1 insertion(+)",
    uncommitted: true,
  });
  expect(laneDiffSummary(diff)).toEqual({
    headline: "1 file changed · +1 −3",
    detail: [
      "branch cv/codex/TASK-1",
      "against main at 0123456789ab",
      "includes uncommitted edits",
    ],
  });
  const none = { ...diff, stat: "", files: [], base: null, branch: "", uncommitted: false };
  expect(laneDiffSummary(none)).toEqual({
    headline: "No changes in the isolated copy.",
    detail: ["no base commit"],
  });
});
