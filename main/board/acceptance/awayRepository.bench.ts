/*
 * Measures what it costs to read a board of accepted tasks whose repository is missing. Two boards
 * differ only in the last record of each task, so comparing them shows the cost of work that isn't
 * known to be merged. The second limit counts programs started by a repeated read, so it relies on
 * the same board having been read before.
 */
import { mkdir, mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterAll, describe, vi } from "vitest";
import { membersOf } from "../../../common/lib/json.js";
import { benchLimit, medianMs } from "../../../tools/benchLimits.js";
import * as processes from "../../platform/processes.js";
import { openBoardFolder } from "../../record/boardPathSafety.js";
import { writeLongLog } from "../../record/testing/longLog.js";
import { judgeRepositories } from "../../repository/knownRepositories.js";
import { dispatchOf, pinOf } from "../lanes/testing/chain.js";
import { readOpsSnapshot } from "../readModel/readOpsSnapshot.js";

const folder = await mkdtemp(path.join(tmpdir(), "bench-"));
afterAll(() => rm(folder, { recursive: true }));

const TASKS = 400;

/** Each task was started, accepted, and then merged or only noted. */
async function makeBoard(end: "promotion" | "note"): Promise<string> {
  const board = path.join(folder, end);
  await mkdir(board);
  await openBoardFolder(board, { connect: true });
  // Three records make up a task. Index 4, for example, belongs to TASK-1001 and, as 4 % 3 is 1,
  // is its accept.
  await writeLongLog(board, 3 * TASKS, (index) => {
    const taskId = `TASK-${1000 + Math.floor(index / 3)}`;
    const pin = pinOf(path.join(folder, `shop-worktrees/codex-${taskId}`));
    const dispatch = dispatchOf(taskId, "codex", { pin });
    const { at } = dispatch;
    const type = index % 3 === 1 ? "accept_override" : end;
    const record = { id: `${type}-${taskId}`, type, taskId, agent: "codex", at };
    return index % 3 === 0 ? membersOf(dispatch) : record;
  });
  return board;
}

// Both boards are written before the limits are registered, so writing them isn't timed.
describe("400 accepted tasks whose repository isn't there", async () => {
  await judgeRepositories(folder);
  const [away, merged] = [await makeBoard("note"), await makeBoard("promotion")];

  benchLimit("their board, against one of merged tasks", 4, async () => {
    const [awayMs = 0, mergedMs = 0] = await medianMs(
      () => readOpsSnapshot(away),
      () => readOpsSnapshot(merged),
    );
    // A ratio depends less on the machine than milliseconds do: 30 ms against 10 ms gives 3.
    return awayMs / mergedMs;
  });

  benchLimit(
    "another look at them",
    0,
    async () => {
      // The spy still runs the real function, and counts from here on.
      const started = vi.spyOn(processes, "runProgram");
      await readOpsSnapshot(away);
      return started.mock.calls.length;
    },
    "programs started",
  );
});
