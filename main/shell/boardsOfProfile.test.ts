import { mkdir, symlink } from "node:fs/promises";
import path from "node:path";
import { expect, test } from "vitest";
import { BOARD_FOLDER_STORAGE_KEY, DEFAULT_REPO_KEY } from "../../common/shell/pageValues.js";
import { markWorktreeOwned, noteBoardOfCopy } from "../copies/worktreeLifecycle.js";
import { makeFolder } from "../platform/testing/folders.js";
import { openBoardFolder } from "../record/boardPathSafety.js";
import { isOwnOrder, keepOwnOrders, noteEarlierBoard } from "../record/ownOrders.js";
import { makeTestRepository } from "../repository/testing/testRepository.js";
import { boardsOfProfile } from "./boardsOfProfile.js";
import { openPageValues } from "./pageValues.js";

test("a board that the operator left for another one is found by the copies made for it", async () => {
  const folder = await makeFolder();
  const [open, left, gone] = ["open", "left", "gone"].map((name) => path.join(folder, name));
  if (!open || !left || !gone) throw new Error("three paths were joined");
  await mkdir(left);
  await openBoardFolder(left, { connect: true });
  const { top, git } = makeTestRepository(path.join(folder, "shop"), { "a.txt": "a" });
  for (const board of [left, gone]) {
    const copy = `${board}-copy`;
    git("worktree", "add", "--quiet", copy);
    await markWorktreeOwned(copy, "cv/codex/TASK-0001", top, null);
    await noteBoardOfCopy(copy, board);
  }
  const pageValues = openPageValues(path.join(folder, "page"));
  await pageValues.save({ key: BOARD_FOLDER_STORAGE_KEY, text: open });
  await pageValues.save({ key: DEFAULT_REPO_KEY, text: top });
  expect(await boardsOfProfile(pageValues)).toEqual([open, left]);

  // He opens it through a link.
  const link = path.join(folder, "link");
  await symlink(left, link, "junction");
  await keepOwnOrders(folder, () => boardsOfProfile(pageValues));
  const order = { type: "dispatch", chainPrev: null, chainHash: "0".repeat(64) } as const;
  await noteEarlierBoard(link, [order]);
  expect(isOwnOrder(link, order)).toBe(true);
  expect(isOwnOrder(link, { ...order, chainHash: "1".repeat(64) })).toBe(false);
});
