import { rename, writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, it, onTestFinished } from "vitest";
import { makeFolder } from "../platform/testing/folders.js";
import { appendBoardEventLine } from "../record/appendEvent.js";
import { eventPathOf, walkAnchoredEventChain } from "../record/headRecords.js";
import { isOwnOrder, keepOwnOrders } from "../record/ownOrders.js";
import { makeBoard } from "../record/testing/boards.js";
import { judgeRepositories, whyNotLookedAt } from "../repository/knownRepositories.js";
import { makeTestFolder, makeTestRepository } from "../repository/testing/testRepository.js";
import { dispatchOf, pinOf } from "./lanes/testing/chain.js";
import { readOpsSnapshot } from "./readModel/readOpsSnapshot.js";
import { answerWhoseBoard } from "./whoseBoard.js";

const AT = "2026-03-02T09:05:03.000Z";

/** A board on which somebody has started a task, and its copy. */
async function makeStartedBoard() {
  const folder = makeTestFolder();
  onTestFinished(() => folder.remove());
  const { top, git } = makeTestRepository(path.join(folder.path, "shop"));
  const copy = path.join(`${top}-worktrees`, "codex-TASK-0007");
  git("worktree", "add", "--quiet", copy);
  const board = await makeBoard();
  await appendBoardEventLine(
    board,
    dispatchOf("TASK-0007", "codex", { id: "d-1", pin: pinOf(copy) }),
  );
  return { board, copy };
}

async function begin(earlierBoards: string[] = [], dataFolder?: string): Promise<string> {
  const data = dataFolder ?? (await makeFolder("data-"));
  await keepOwnOrders(data, async () => earlierBoards);
  judgeRepositories(data);
  return data;
}

it("takes the boards of an earlier version for the operator's, and no others", async () => {
  const [own, other] = [await makeStartedBoard(), await makeStartedBoard()];
  const data = await begin([own.board]);
  const startedBy = async ({ board, copy }: typeof own) => {
    const { laneAssignments } = await readOpsSnapshot(board);
    const isLookedAt = (await whyNotLookedAt(copy)) === null;
    return [laneAssignments[0]?.isOthers ? "others" : "him", isLookedAt];
  };
  expect(await startedBy(own)).toEqual(["him", true]);
  expect(await startedBy(other)).toEqual(["others", false]);
  await begin([], data);
  expect(await startedBy(own)).toEqual(["him", true]);
});

it("asks once whether a board is the operator's, and what others record later isn't", async () => {
  const { board, copy } = await makeStartedBoard();
  await appendBoardEventLine(board, { id: "g-1", type: "guard_settings", at: AT });
  const data = await begin();
  const ownOrders = async (folder: string) => {
    const { chained } = await walkAnchoredEventChain(eventPathOf(folder));
    return chained.filter((record) => isOwnOrder(folder, record)).map(({ id }) => id);
  };
  const shown = await readOpsSnapshot(board);
  expect([shown.isUnknownBoard, await ownOrders(board)]).toEqual([true, []]);

  // A colleague goes on while the operator reads the question.
  await begin();
  await appendBoardEventLine(board, dispatchOf("TASK-0008", "codex", { id: "d-8" }));
  await begin([], data);
  const { chainHeadHash, unknownRepositories = [] } = shown;
  const repositories = unknownRepositories.map(({ folder }) => folder);
  await answerWhoseBoard({ boardFolderPath: board, isOwn: true, chainHeadHash, repositories });
  // What makes the guard milder needs a confirmation of its own.
  expect(await ownOrders(board)).toEqual(["d-1"]);
  expect(await whyNotLookedAt(copy)).toBeNull();

  const moved = `${board}-moved`;
  await rename(board, moved);
  await begin([], data);
  expect((await readOpsSnapshot(moved)).isUnknownBoard).toBeUndefined();
  expect(await ownOrders(moved)).toEqual(["d-1"]);
  const other = { boardFolderPath: (await makeStartedBoard()).board, isOwn: true, chainHeadHash };
  await expect(answerWhoseBoard(other)).rejects.toThrow("Another board lies at");
});

it("asks nothing again on boards of which an earlier version kept the operator's orders", async () => {
  const { board, copy } = await makeStartedBoard();
  const data = await makeFolder("data-");
  await writeFile(path.join(data, "own-orders.json"), JSON.stringify({ orders: ["0"] }));
  await begin([board], data);
  const { isUnknownBoard, laneAssignments } = await readOpsSnapshot(board);
  // He may have said that they aren't his.
  expect([isUnknownBoard, laneAssignments[0]?.isOthers]).toEqual([undefined, true]);
  expect(await whyNotLookedAt(copy)).not.toBeNull();
});
