/*
 * Checks whose orders a board's records count as, using real repositories, worktrees and board
 * folders. `begin` switches the profile: a new data folder stands for another person, and a folder
 * used before brings its operator back. What is recorded while a profile is active counts as that
 * operator's own, so the order of `begin` and the writes decides each case.
 */
import { rename } from "node:fs/promises";
import path from "node:path";
import { beforeEach, expect, it, onTestFinished } from "vitest";
import { makeFolder } from "../platform/testing/folders.js";
import { appendBoardEventLine } from "../record/appendEvent.js";
import { eventPathOf, walkAnchoredEventChain } from "../record/headRecords.js";
import { isOwnOrder, keepOwnOrders } from "../record/ownOrders.js";
import { makeBoard } from "../record/testing/boards.js";
import { judgeRepositories, whyNotLookedAt } from "../repository/knownRepositories.js";
import { makeTestFolder, makeTestRepository } from "../repository/testing/testRepository.js";
import { dispatchOf, pinOf } from "./lanes/testing/chain.js";
import { readOpsSnapshot } from "./readModel/readOpsSnapshot.js";
import { takeAsOwn } from "./whoseBoard.js";

const AT = "2026-03-02T09:05:03.000Z";

/** A board on which somebody has started a task, and its copy. */
async function makeStartedBoard() {
  const folder = makeTestFolder();
  onTestFinished(() => folder.remove());
  const { top, git } = makeTestRepository(path.join(folder.path, "shop"));
  // The worktree lies beside the repository, in `shop-worktrees`, and the order `d-1` below pins
  // it. That is how a board leads to a folder outside itself.
  const copy = path.join(`${top}-worktrees`, "codex-TASK-0007");
  git("worktree", "add", "--quiet", copy);
  const board = await makeBoard();
  await appendBoardEventLine(
    board,
    dispatchOf("TASK-0007", "codex", { id: "d-1", pin: pinOf(copy) }),
  );
  return { board, copy };
}

/**
 * `earlierBoards` are the boards to be taken over as the operator's. Passing `dataFolder`
 * continues that profile, as after a restart.
 */
async function begin(earlierBoards: string[] = [], dataFolder?: string): Promise<string> {
  const data = dataFolder ?? (await makeFolder("data-"));
  await keepOwnOrders(data, async () => earlierBoards);
  await judgeRepositories(data);
  return data;
}

/** What a test does before it begins a profile of its own is somebody else's. */
beforeEach(async () => void (await begin()));

it("takes the boards of an earlier version for the operator's, and no others", async () => {
  // Both boards are made under the profile from `beforeEach`, so being in the list is all that
  // tells them apart.
  const [own, other] = [await makeStartedBoard(), await makeStartedBoard()];
  const data = await begin([own.board]);
  const startedBy = async ({ board, copy }: typeof own) => {
    // Has to come before the question about the copy, because an earlier board and its
    // repositories are noted when it is first read.
    const { laneAssignments } = await readOpsSnapshot(board);
    const isLookedAt = (await whyNotLookedAt(copy)) === null;
    return [laneAssignments[0]?.isOthers ? "others" : "him", isLookedAt];
  };
  expect(await startedBy(own)).toEqual(["him", true]);
  expect(await startedBy(other)).toEqual(["others", false]);
  // The list is empty this time, so the result can only come from what the data folder kept.
  await begin([], data);
  expect(await startedBy(own)).toEqual(["him", true]);
});

it("asks once whether a board is the operator's, and what others record later isn't", async () => {
  const { board, copy } = await makeStartedBoard();
  await appendBoardEventLine(board, { id: "g-1", type: "guard_settings", at: AT });
  const data = await begin();
  // Fixes the question at this moment: the answer below names only the orders and folders that
  // were in it.
  const { unknownBoard, unknownRepositories = [] } = await readOpsSnapshot(board);

  // A colleague goes on while the operator reads the question.
  await begin();
  // Recorded under another profile and after the question, so a yes must not cover `d-8`.
  await appendBoardEventLine(board, dispatchOf("TASK-0008", "codex", { id: "d-8" }));
  await begin([], data);
  const repositories = unknownRepositories.map(({ folder }) => folder);
  await takeAsOwn({ board: unknownBoard?.id, orders: unknownBoard?.orders, repositories });
  const moved = `${board}-moved`;
  // The answer has to hold for the board under its new path as well.
  await rename(board, moved);
  await begin([], data);
  const { chained } = await walkAnchoredEventChain(eventPathOf(moved));
  const own = chained.filter((record) => isOwnOrder(moved, record));
  // What makes the guard milder needs a confirmation of its own.
  expect(own.map(({ id }) => id)).toEqual(["d-1"]);
  expect(await whyNotLookedAt(copy)).toBeNull();
  expect((await readOpsSnapshot(moved)).unknownBoard).toBeUndefined();
});

it("asks about no board again after a no, nor about one on which the operator has given orders", async () => {
  const { board, copy } = await makeStartedBoard();
  const data = await begin();
  // A no gives the board's id but neither orders nor repositories.
  await takeAsOwn({ board: (await readOpsSnapshot(board)).unknownBoard?.id });
  // Made while `data` is the active profile, so its `d-1` is the operator's own order and leaves
  // nothing to ask.
  const own = await makeStartedBoard();
  await begin([], data);
  for (const each of [board, own.board]) {
    expect((await readOpsSnapshot(each)).unknownBoard).toBeUndefined();
  }
  // Ending the questions doesn't open the repository: after a no, its copy is still not looked at.
  expect(await whyNotLookedAt(copy)).not.toBeNull();
});
