/*
 * Checks which task a summary of pairs links to, what it offers if none can be opened, and when a
 * pair counts as not checked.
 */
import { expect, test } from "vitest";
import type { ConflictSide, FileConflict } from "../drift/fileConflicts.js";
import { conflictNotChecked, conflictSummaryItem } from "./sameFiles.js";

const pairOf = (...sides: [taskId: string, reviewable: boolean][]) =>
  ({
    sides: sides.map(([taskId, reviewable]) => ({ taskId, reviewable }) as ConflictSide),
  }) as unknown as FileConflict;

test("links to the newest return that can be opened", () => {
  const pairs = [
    pairOf(["TASK-1", true], ["TASK-2", false]),
    pairOf(["TASK-3", true], ["TASK-4", true]),
  ];
  const summary = (...known: string[]) =>
    conflictSummaryItem("pairs", pairs, "2 pairs", (taskId) => known.includes(taskId));
  // TASK-2 can be opened but isn't reviewable, so the first pair gives no link. The second pair
  // has two candidates, and TASK-4 comes first.
  expect(summary("TASK-2", "TASK-3", "TASK-4")).toMatchObject({
    count: 2,
    firstTaskId: "TASK-4",
    openTaskIds: [],
    tone: "neutral",
  });
  expect(summary()).toMatchObject({ firstTaskId: null, openTaskIds: ["TASK-1", "TASK-2"] });
  const verdicts = new Map([["a", { status: "conflict" }]]);
  expect([conflictNotChecked(verdicts, "a"), conflictNotChecked(verdicts, "b")]).toEqual([
    false,
    true,
  ]);
});
