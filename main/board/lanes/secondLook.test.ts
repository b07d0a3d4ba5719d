/*
 * Checks what readers get while another program is partway through a write. The first three tests
 * stage a log that is one line ahead of its head records, with the lock in another process, and
 * call walkWithSecondLook directly. They differ in whether the head records catch up, stay behind,
 * or lose their writer. The table at the end runs whole features between two entries of a writer
 * and expects their ordinary answers.
 */
import { once } from "node:events";
import { appendFile, copyFile } from "node:fs/promises";
import { expect, it, onTestFinished } from "vitest";
import { signalBlock } from "../../../common/board/packet/signalBlock.js";
import { greetingFor } from "../../../companions/hook/greeting.js";
import { realEffects } from "../../record/effects.js";
import { eventChainHeadAnchorPath, eventPathOf } from "../../record/headRecords.js";
import { actBetweenEntries, appendRecord, makeBoard } from "../../record/testing/boards.js";
import { startHolder } from "../../record/testing/secondWriter.js";
import { makeReturnedWork, TASK } from "../acceptance/testing/returnedWork.js";
import { laneNameFor } from "../dispatch/laneName.js";
import { readOpsSnapshot } from "../readModel/readOpsSnapshot.js";
import { readTaskSteps } from "../readModel/taskSteps.js";
import { walkWithSecondLook } from "./secondLook.js";

/** Another program holds the lock, and is between its line and its head records. */
async function makeHalfWrittenBoard() {
  // The head records are saved before and after e-3 is appended, and then the older ones are put
  // back. The log therefore holds 3 records while its head still stands at 2, until finish()
  // copies the newer head into place.
  const board = await makeBoard(2);
  const head = eventChainHeadAnchorPath(eventPathOf(board));
  await copyFile(head, `${head}.before`);
  await appendRecord(board, "e-3");
  await copyFile(head, `${head}.after`);
  await copyFile(`${head}.before`, head);
  const holder = await startHolder(board);
  // Runs after a failed test too, so the holder's input is closed in either case.
  onTestFinished(() => void holder.stdin.end());
  return { board, holder, finish: () => copyFile(`${head}.after`, head) };
}

/** Looks with a clock that only runs during pauses. `onPause` receives the time. */
async function look(board: string, onPause: (now: number) => unknown = () => {}) {
  let now = 0;
  const pause = async (ms: number) => {
    now += ms;
    await onPause(now);
  };
  // Only the clock and the pause are replaced. Files and the lock stay real, and waitedMs is the
  // sum of the pauses that were asked for.
  const effects = { ...realEffects, elapsed: () => now, pause };
  const { valid, anchorValid, chained } = await walkWithSecondLook(eventPathOf(board), { effects });
  return { valid, anchorValid, records: chained.length, waitedMs: now };
}

it("raises no alarm while another program writes without leaving the lock to anybody", async () => {
  const { board, finish } = await makeHalfWrittenBoard();
  // The head records become right only after 5100 ms of pauses, and the holder keeps the lock. The
  // good result must therefore come from a later walk without the lock.
  const seen = await look(board, (now) => now > 5100 && finish());
  expect(seen).toMatchObject({ valid: true, anchorValid: true, records: 3 });
});

it("says after some seconds that the head records disagree, although the lock is held", async () => {
  const { board } = await makeHalfWrittenBoard();
  const { waitedMs, ...seen } = await look(board);
  // The chain itself is whole with its 3 records. Only the comparison with the head records fails.
  expect(seen).toEqual({ valid: true, anchorValid: false, records: 3 });
  // The limit covers the wait for the lock and the 2000 ms of looks between entries that follow
  // it.
  expect(waitedMs).toBeLessThan(8000);
});

it("doesn't wait for a program that ended while it held the lock", async () => {
  const { board, holder } = await makeHalfWrittenBoard();
  holder.kill("SIGKILL");
  // kill() only sends the signal. The look may begin only when the process is really gone, or the
  // lock would still have a living owner.
  await once(holder, "close");
  // A lock whose owner has ended is reported as wedged, and then the first walk is returned
  // without a single pause.
  expect(await look(board)).toMatchObject({ anchorValid: false, waitedMs: 0 });
});

type Work = Awaited<ReturnType<typeof makeReturnedWork>>;

it.each<[what: string, act: (work: Work) => Promise<unknown>, expected: unknown]>([
  [
    "a lane keeps its copy",
    ({ shop, request }) => laneNameFor(shop.top, request, "claude"),
    { name: TASK, isNew: false },
  ],
  [
    "a task can be started again",
    async ({ dispatch, copy }) => (await dispatch()).sandbox?.workspace === copy.top,
    true,
  ],
  [
    "a return is recorded with what git saw",
    async ({ request: { boardFolderPath, filePath } }) => {
      // The signal is written straight into the packet file, so the return is known only from that
      // text when the snapshot is read.
      const returned = signalBlock({ taskId: TASK, agent: "claude", state: "RETURNED" });
      await appendFile(filePath, `\n${returned}\n`);
      return (await readOpsSnapshot(boardFolderPath)).observedReturns[TASK]?.scopeNote;
    },
    "observed 1 changed file(s) — packet declares no scope",
  ],
  [
    "a task's story is whole",
    async ({ request: { boardFolderPath } }) => {
      const steps = await readTaskSteps({ boardFolderPath, taskId: TASK });
      return steps.map(({ kind }) => kind);
    },
    ["dispatch"],
  ],
  [
    "a session is told of the project's tools",
    ({ copy, request }) => greetingFor(copy.top, request.boardFolderPath),
    expect.stringContaining("corvane_get_task"),
  ],
])("while another program writes, %s", async (_, act, expected) => {
  // The work is prepared before the other program starts to write, so only the act itself meets
  // the half-written state.
  const work = await makeReturnedWork();
  const { boardFolderPath } = work.request;
  expect(await actBetweenEntries(boardFolderPath, () => act(work))).toEqual(expected);
});
