import path from "node:path";
import { expect, it, onTestFinished } from "vitest";
import { makeFolder } from "../platform/testing/folders.js";
import { appendBoardEventLine } from "../record/appendEvent.js";
import { keepOwnOrders } from "../record/ownOrders.js";
import { makeBoard } from "../record/testing/boards.js";
import { judgeRepositories, whyNotLookedAt } from "../repository/knownRepositories.js";
import { makeTestFolder, makeTestRepository } from "../repository/testing/testRepository.js";
import { dispatchOf, pinOf } from "./lanes/testing/chain.js";
import { readOpsSnapshot } from "./readModel/readOpsSnapshot.js";

/** A board on which somebody has started a task, and its copy. */
async function makeStartedBoard() {
  const folder = makeTestFolder();
  onTestFinished(() => folder.remove());
  const { top, git } = makeTestRepository(path.join(folder.path, "shop"));
  const copy = path.join(`${top}-worktrees`, "codex-TASK-0007");
  git("worktree", "add", "--quiet", copy);
  const board = await makeBoard();
  await appendBoardEventLine(board, dispatchOf("TASK-0007", "codex", { pin: pinOf(copy) }));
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
