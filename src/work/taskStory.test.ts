/*
 * Checks the wording of a task's story, built from a ledger row by way of the timeline.
 */
import { expect, test } from "vitest";
import { ledgerRowOf } from "../lanes/testing/ledgerRows.js";
import { taskStorySentences } from "./taskStory.js";
import { taskTimeline } from "./taskTimeline.js";

test("describes what happened, and leaves out unverified entries", () => {
  const row = ledgerRowOf("TASK-1", { state: "AUDITED", owner: "codex" });
  const story = (checked: number) =>
    taskStorySentences(taskTimeline(row, { request: "Sort", verify: { verified: true, checked } }));
  // With 0 records checked, the verify entry gives no sentence, so three remain. With 1 it takes
  // index 2, just before the acceptance.
  expect(story(0).map(({ sentence }) => sentence)).toEqual([
    'You asked for: "Sort"',
    "Codex was put on the task.",
    "Accepted by you ✓ — a receipt was minted.",
  ]);
  expect(story(1)[2]?.sentence).toContain("Record intact. Checked 1 entry on this board: ");
  const agents = [{ id: "claude", name: "Claude Code" }];
  const [proposed] = taskStorySentences(
    taskTimeline(row, { request: "Sort", proposer: "claude", agents }),
  );
  // A proposer replaces "You asked for", under the name found in `agents`.
  expect(proposed?.sentence).toBe('Claude Code proposed: "Sort"');
});
