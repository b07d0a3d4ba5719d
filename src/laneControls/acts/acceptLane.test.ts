/*
 * Runs acceptLane against a board in a real folder and checks which failures let it promise that
 * nothing was recorded. The helper puts a bridge in place, by default one that really tries the
 * accept, and returns the phase in which the act ended. After the first case, one board is used
 * throughout, and each step changes it for the next, so their order matters.
 */
import { rm, writeFile } from "node:fs/promises";
import { afterEach, expect, test, vi } from "vitest";
import { makeActBoard, TASK } from "../../../main/board/acts/testing/actBoard.js";
import { leaseText, lockPathOf, withEventLogLock } from "../../../main/record/appendLock.js";
import { realEffects } from "../../../main/record/effects.js";
import { acceptLane } from "./acceptLane.js";
import { laneAct } from "./laneActs.js";

afterEach(() => vi.unstubAllGlobals());

type ActBoard = Awaited<ReturnType<typeof makeActBoard>>;

/** Accepts work that the main process refuses, and returns the result. */
async function accept(
  { boardFolderPath, filePath, act: takeAct }: ActBoard,
  appendPacketEvent: () => Promise<unknown> = () => takeAct("accept", { state: "AUDITED" }),
) {
  // Without a bridge acceptLane returns at once and sets no phase. Each call replaces the stub of
  // the call before.
  vi.stubGlobal("tavrin", { appendPacketEvent });
  const act = laneAct("accept", { boardFolderPath, taskId: TASK, lane: "codex" });
  const onAccepted = vi.fn();
  await acceptLane(act, { boardFolderPath, filePath, taskId: TASK }, "never_run", onAccepted);
  expect(onAccepted).not.toHaveBeenCalled();
  return act.phase();
}

/**
 * The last sentence comes from acceptLane only if the failure has a code, so a match also proves
 * that a code arrived.
 */
const refused = (why: RegExp) => ({
  kind: "error",
  text: expect.stringMatching(
    new RegExp(`^Accept did not complete: ${why.source}.* This try accepted and recorded nothing`),
  ),
});

test("says that nothing was recorded after a refusal, but not after other failures", async () => {
  expect(await accept(await makeActBoard("READY"))).toEqual(
    refused(/the task has not been moved to a returned state yet/),
  );
  const board = await makeActBoard();
  // The lookaheads reject a reason that starts with "accept requires" or contains "To accept
  // anyway" anywhere.
  expect(await accept(board)).toEqual({
    kind: "refused",
    reason: expect.stringMatching(/^(?!accept requires)(?!.*To accept anyway)/),
  });
  await board.dispatch("codex");
  await board.act("operator_hold", { operatorReason: "Wait." });
  expect(await accept(board)).toEqual(refused(/accept refused: lane codex/));

  const lockPath = lockPathOf(board.eventPath);
  await writeFile(lockPath, leaseText("event-write", "another", realEffects));
  // A clock that moves only in pause: each wait adds 1000 at once, so the lock's time limit passes
  // without real waiting.
  let now = 0;
  const pause = async () => {
    now += 1000;
  };
  const effects = { ...realEffects, now: () => now, elapsed: () => now, pause };
  const write = () => withEventLogLock(board.eventPath, async () => {}, { effects });
  expect(await accept(board, write)).toEqual(refused(/Another program is writing/));
  // Otherwise the next accept would meet the lock instead of the missing evidence.
  await rm(lockPath);

  await writeFile(board.filePath, `# ${TASK} - Mend\nState: RETURNED\n`);
  expect(await accept(board)).toEqual(refused(/accept requires at least one evidence/));
  // A plain Error has no code, so whether anything was written stays open.
  expect(await accept(board, () => Promise.reject(new Error("Disk full.")))).toEqual({
    kind: "error",
    text: expect.stringContaining("Disk full. Ostrand can't tell whether the task was accepted."),
  });
});
