/*
 * Takes a board's disk away in the middle of file operations and checks that the record survives.
 * A counter in the hooked effects decides when the board's folder is renamed away, leaving an
 * empty one in its place, and when it returns. The first test moves that moment on by one
 * operation per round, until opening and appending finish before it comes. The second leaves
 * something that looks like a board where the real one was.
 */
import { mkdirSync, readdirSync, renameSync, rmdirSync } from "node:fs";
import { mkdir, readFile, rename, rm } from "node:fs/promises";
import { join } from "node:path";
import { beforeEach, expect, it, vi } from "vitest";
import { appendBoardEventLine } from "./appendEvent.js";
import { openBoardFolder } from "./boardPathSafety.js";
import { repairCrashLeftovers } from "./crashRepair.js";
import { eventPathOf, verifyEventChain } from "./headRecords.js";
import { appendRecord, makeBoard } from "./testing/boards.js";
import { hookedEffects } from "./testing/fileHook.js";

beforeEach(() => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
});

/**
 * Opens a board and adds an entry to it. Its disk goes away before the file operation with the first
 * number, as from a mount point, and is back before the one with the second.
 */
async function writeWhileAway(board: string, gone: number, back: number) {
  let operations = 0;
  // Stays undefined if the work ends before operation `gone`, which is what stops the caller's
  // loop.
  let left: string[] | undefined;
  const comeBack = () => {
    left = readdirSync(board);
    if (left.length === 0) rmdirSync(board);
    else renameSync(board, `${board}-left`);
    renameSync(`${board}-away`, board);
  };
  const effects = hookedEffects(() => {
    operations += 1;
    if (operations === gone) {
      renameSync(board, `${board}-away`);
      mkdirSync(board);
    }
    if (operations === back) comeBack();
  });
  await openBoardFolder(board, { effects }).catch(() => {});
  const event = { id: "e-3", type: "verify", at: "2026-03-02T09:05:03.000Z" } as const;
  const isSaved = await appendBoardEventLine(board, event, effects).then(
    () => true,
    () => false,
  );
  // The work can end while the disk is still away. With `gone` 6 and `back` 19, this applies if it
  // ends at operations 6 to 18.
  if (operations >= gone && operations < back) comeBack();
  return { isSaved, left };
}

it("keeps its record whole and leaves nothing in its place, whenever its disk is away for a moment", async () => {
  const stays = [2, 5, 13, 34];
  for (let gone = 1; ; gone++) {
    const board = await makeBoard(2);
    await rm(join(board, "docs"), { recursive: true });
    // The length of the absence varies with the round: 5 operations for `gone` 1, then 13, 34, 2
    // and 5 again.
    const stay = stays[gone % stays.length] ?? 1;
    const { isSaved, left } = await writeWhileAway(board, gone, gone + stay);
    if (left === undefined) break;
    const moment = `away before operation ${gone} for ${stay}`;
    expect(left, moment).toEqual([]);
    expect(await repairCrashLeftovers(board), moment).toMatchObject({ ok: true });
    await appendRecord(board, "e-4");
    const log = await readFile(eventPathOf(board), "utf8");
    // Compared only after the repair and a further append, so a refused entry mustn't turn up
    // later, nor a confirmed one get lost.
    expect(log.includes('"e-3"'), moment).toBe(isSaved);
    const check = await verifyEventChain(eventPathOf(board), { fresh: true });
    expect(check.valid, moment).toBe(true);
  }
});

it("begins no second record where one was, until the operator chooses the folder again", async () => {
  const board = await makeBoard(2);
  await rename(board, `${board}-away`);
  // This marker alone satisfies `isStartedBoard`, so the refusal has to rest on more than the
  // markers.
  await mkdir(join(board, ".tavrin"), { recursive: true });
  await expect(appendRecord(board, "e-3")).rejects.toThrow("away for a moment or has been removed");
  expect(await verifyEventChain(eventPathOf(board))).toMatchObject({ valid: false, checked: 0 });
  await openBoardFolder(board, { connect: true });
  expect(await appendRecord(board, "e-1")).toMatchObject({ chainPosition: 1 });
  await rm(`${board}-away`, { recursive: true });
});
