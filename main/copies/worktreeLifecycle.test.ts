/*
 * Tests that changes to a copy's marker neither undo one another nor reach through a symbolic
 * link. The first test lets several changes to the same marker overlap, and the second looks at
 * both the link's target and the recorded board.
 */
import { readFileSync, renameSync, symlinkSync } from "node:fs";
import path from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { makeTestFolder, makeTestRepository } from "../repository/testing/testRepository.js";
import {
  boardOfCopy,
  MARKER_FILE,
  markWorktreeOwned,
  noteBoardOfCopy,
  renewOwnership,
} from "./worktreeLifecycle.js";

test("a copy's board is known at once, also while another start uses the copy again", async () => {
  const folder = makeTestFolder();
  onTestFinished(() => folder.remove());
  const { top } = makeTestRepository(path.join(folder.path, "shop"));
  for (let round = 0; round < 50; round += 1) {
    // This writes a whole new marker without a board, so no round can pass with the board of the
    // one before.
    await markWorktreeOwned(top, "main", top, null);
    // Left unawaited so that it overlaps with noting the board. Each change reads the marker only
    // in its turn and so keeps the other's members.
    const renewed = renewOwnership(top);
    await noteBoardOfCopy(top, "/board");
    const renewedAgain = renewOwnership(top);
    expect(await boardOfCopy(top)).toBe("/board");
    await Promise.all([renewed, renewedAgain]);
    expect(await boardOfCopy(top)).toBe("/board");
  }
});

test("nothing is written through a link that an agent put in the marker's place", async () => {
  const folder = makeTestFolder();
  onTestFinished(() => folder.remove());
  const { top } = makeTestRepository(path.join(folder.path, "shop"));
  await markWorktreeOwned(top, "main", top, null);
  const marker = path.join(top, ".git", MARKER_FILE);
  const outside = path.join(folder.path, "outside");
  renameSync(marker, outside);
  symlinkSync(outside, marker);
  const before = readFileSync(outside, "utf8");
  await noteBoardOfCopy(top, "/board");
  expect(readFileSync(outside, "utf8")).toBe(before);
  // Shows that the target didn't stay the same merely because nothing was recorded.
  expect(await boardOfCopy(top)).toBe("/board");
});
