/*
 * Runs the start check and the lane verb lock against real board folders, partly while a second
 * program writes to the same board or holds its lock. Holds are appended to the event file first,
 * and `assertLaneAdmitsSpawn` then has to find them by reading that file. The tests pin down both
 * directions: a hold or a lost record stops a start, while a new board or a busy writer doesn't.
 */
import { readdir, rm } from "node:fs/promises";
import path from "node:path";
import { expect, test } from "vitest";
import { pause } from "../../platform/heldFiles.js";
import { appendBoardEventLine, appendEventLine } from "../../record/appendEvent.js";
import { eventPathOf } from "../../record/headRecords.js";
import { makeBoard } from "../../record/testing/boards.js";
import { runWriter, startHolder } from "../../record/testing/secondWriter.js";
import { laneTarget } from "./fields.js";
import { assertLaneAdmitsSpawn } from "./heldLane.js";
import { holdRecord } from "./holdRecords.js";
import { heldLanesFromEventPath } from "./laneProjection.js";
import { withLaneVerbWrite } from "./laneVerbLock.js";

const TASK = "TASK-0007";
/**
 * The path must be absolute, or the hold would be an invalid record and block every lane.
 */
const lane = (agent: string) => laneTarget(TASK, agent, path.resolve(`/board/queue/${TASK}-a.md`));

const start = (boardFolderPath: string, agentId: string, taskId?: string) =>
  assertLaneAdmitsSpawn({ boardFolderPath, taskId, agentId, verb: "agent wake" });

test("a start is refused on a held lane, and on no other", async () => {
  const board = await makeBoard();
  await appendBoardEventLine(board, holdRecord(lane("codex"), "Wait for\nthe audit"));
  await expect(start(board, "codex", " task-0007 ")).rejects.toThrow(
    "agent wake refused: lane codex::TASK-0007 is HELD at FULL_HUMAN at chain #1 — Wait for the audit. RELEASE with a typed reason before agent wake.",
  );
  await start(board, "claude", TASK);
  await start(board, "codex", "TASK-0008");
  // An unknown agent passes here because a start without a task returns before the agent is looked
  // up. With a task, the lookup itself throws.
  await start(board, "nobody");
  await expect(start(board, "nobody", TASK)).rejects.toThrow("nobody is not present");
});

test("a start is refused when the record is gone, and allowed on a new board", async () => {
  const board = await makeBoard();
  await start(board, "codex", TASK);
  await appendBoardEventLine(board, holdRecord(lane("claude"), "Wait."));
  // The hold was on claude, yet codex is refused too: once the record is gone, no lane's state is
  // known.
  await rm(eventPathOf(board));
  await expect(start(board, "codex", TASK)).rejects.toThrow(
    'an unreadable hold is never "no hold".',
  );
  expect((await heldLanesFromEventPath(eventPathOf(board))).integrity).toBe("unverifiable");
});

test("no start is refused because another program is writing", async () => {
  const board = await makeBoard(1);
  let writing = true;
  const writer = runWriter("append", board, { count: 60 }).finally(() => {
    writing = false;
  });
  let asked = 0;
  // The starts are awaited one by one, so a single refusal ends the loop and fails the test.
  for (; writing; asked++) await start(board, "codex", TASK);
  expect((await writer).error).toBeUndefined();
  // Makes sure that the starts really overlapped with the writing, as the loop could otherwise end
  // without showing anything.
  expect(asked).toBeGreaterThan(5);
});

test("lane verbs of one task run one after another, and each sees the last one's record", async () => {
  const board = await makeBoard();
  const eventPath = eventPathOf(board);
  const holdIfFree = () =>
    withLaneVerbWrite(board, TASK, async ({ purpose }) => {
      // Reading inside the callback is what makes check and append one step. Read before it, all
      // three calls could find the lane free.
      const { heldLanes } = await heldLanesFromEventPath(eventPath);
      if (heldLanes.length > 0) throw new Error("held");
      // The verb already holds the append lock, so the append is told not to take it again.
      await appendEventLine(eventPath, holdRecord(lane("codex"), "Mine."), { assumeLocked: true });
      return { purpose };
    });
  const answers = await Promise.allSettled([holdIfFree(), holdIfFree(), holdIfFree()]);
  expect(answers.map((answer) => answer.status)).toEqual(["fulfilled", "rejected", "rejected"]);
  expect(answers[0]).toMatchObject({ value: { purpose: "lane-verb" } });
});

test("a lane verb waits until another program lets go of the board", async () => {
  const board = await makeBoard();
  const holder = await startHolder(board);
  let ran = false;
  const verb = withLaneVerbWrite(board, TASK, async () => {
    ran = true;
    return {};
  });
  await pause(200);
  expect(ran).toBe(false);
  // Closing its input makes the other program let go, and the waiting verb can then run.
  holder.stdin.end();
  expect(await verb).toEqual({});
  expect(await readdir(path.join(board, ".tavrin"))).not.toContain("events.jsonl.append.lock");
});
