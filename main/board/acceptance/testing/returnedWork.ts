/*
 * Sets up what the acceptance tests start from: a repository, a board with one READY packet, and a
 * first real dispatch that makes the agent's copy, into which one file is committed. The packet
 * must be written before the dispatch, and the copy's folder is known only from the dispatch's
 * answer. The returned object shares these folders, so its functions read or change the same
 * board.
 */
import { readFile, writeFile } from "node:fs/promises";
import path from "node:path";
import { onTestFinished } from "vitest";
import type { DispatchRequest } from "../../../../common/board/dispatch.js";
import type { OpsSnapshot } from "../../../../common/board/opsSnapshot.js";
import { eventPathOf, walkAnchoredEventChain } from "../../../record/headRecords.js";
import { makeBoard } from "../../../record/testing/boards.js";
import {
  makeTestFolder,
  makeTestRepository,
  repositoryAt,
} from "../../../repository/testing/testRepository.js";
import { dispatchPacketToAgent } from "../../dispatch/dispatch.js";
import { readOpsSnapshot } from "../../readModel/readOpsSnapshot.js";

export const TASK = "TASK-0042";

/**
 * A task that was dispatched to Claude, in a repository with this check, if any, and the copy with a
 * commit.
 */
export async function makeReturnedWork(command: string[] | null = ["test", "-e", "done.txt"]) {
  // The folder holds the repository and is removed when the running test finishes, so this must be
  // called from within a test.
  const folder = makeTestFolder();
  onTestFinished(() => folder.remove());
  const shop = makeTestRepository(path.join(folder.path, "shop"), {
    "README.md": "hello\n",
    ...(command && {
      ".corvane/verify.json": JSON.stringify({ version: 1, checks: [{ name: "unit", command }] }),
    }),
  });
  const boardFolderPath = await makeBoard();
  const filePath = path.join(boardFolderPath, "queue", `${TASK}-mend.md`);
  await writeFile(filePath, `# ${TASK} - Mend\nState: READY\n\nSee docs/report.md\n`);
  // The changes come last and can replace any field. Calling this again sends the same task out
  // once more.
  const dispatch = (changes: Partial<DispatchRequest> = {}) =>
    dispatchPacketToAgent({
      boardFolderPath,
      filePath,
      taskId: TASK,
      agent: "Claude Code",
      sandboxRepoPath: shop.top,
      ...changes,
    });
  const workspacePath = (await dispatch()).sandbox?.workspace ?? "";
  const copy = repositoryAt(workspacePath);
  // The default check looks for this very file, so the returned work passes it.
  copy.commit({ "done.txt": "done\n" });
  const eventPath = eventPathOf(boardFolderPath);
  return {
    folder: folder.path,
    shop,
    copy,
    eventPath,
    dispatch,
    request: { boardFolderPath, filePath, taskId: TASK, workspacePath },
    // Read anew on each call, since the tests and a worker process change the packet and the log
    // in between.
    packet: () => readFile(filePath, "utf8"),
    records: async () => (await walkAnchoredEventChain(eventPath)).chained,
  };
}

/** As the page does, reads a board again until git has told what became of accepted work. */
export async function readWholeBoard(board: string): Promise<OpsSnapshot> {
  // Reads again for as long as the snapshot says that merges are still looked for. There is no
  // limit of its own, so the caller's test timeout ends a search that doesn't finish.
  const ops = await readOpsSnapshot(board);
  return ops.looksForMerges ? await readWholeBoard(board) : ops;
}
