/*
 * Checks which network places and which orders count as the operator's, as the data folder's file
 * remembers them between starts. The state lives in module variables, so each test first calls
 * `keepOwnOrders` on a fresh data folder, which replaces whatever the test before it left. Calling
 * it again on the same folder stands for a restart: only what was saved to `own-orders.json`
 * survives.
 */
import { mkdir, readFile, rm, writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, it } from "vitest";
import { membersOf } from "../../common/lib/json.js";
import { expectMessages } from "../../common/lib/testing/expectMessages.js";
import { chainOf, dispatchOf, pinOf } from "../board/lanes/testing/chain.js";
import { makeFolder } from "../platform/testing/folders.js";
import { appendBoardEventLine } from "./appendEvent.js";
import { withPresentPlaces } from "./boardPlaces.js";
import {
  followOwnOrders,
  isOwnOrder,
  keepOwnOrders,
  mayLookAt,
  noteEarlierBoard,
  noteOwnOrder,
  noteOwnPlace,
} from "./ownOrders.js";
import { makeBoard } from "./testing/boards.js";

/** What Windows would be asked to look at for a copy that a record of this board names. */
function lookedAt(copy: string, board = "C:\\board"): unknown[] {
  const dispatch = dispatchOf("TASK-0007", "codex", { pin: pinOf(copy) });
  return chainOf({ ...dispatch, workspace: copy }).flatMap((record) => {
    const { pin, workspace } = withPresentPlaces(record, board, "win32");
    return [membersOf(pin).sandboxWorkspace, workspace];
  });
}

/**
 * Twice, because `lookedAt` returns the pin's copy and the workspace. A Windows file name can't
 * contain a question mark, so the replacement stays on the local drive and can't exist.
 */
const nowhere = (place: string) => [`C:\\?network\\${place}`, `C:\\?network\\${place}`];

it("on Windows, looks at no other computer that only a board's record names", async () => {
  const dataFolder = await makeFolder("data-");
  await keepOwnOrders(dataFolder, async () => []);
  for (const [copy, place] of [
    ["\\\\evil\\share\\copy", "evil\\share\\copy"],
    ["//evil/share/copy", "evil\\share\\copy"],
    ["\\/evil\\share", "evil\\share"],
    ["\\\\?\\UNC\\evil\\share", "?\\UNC\\evil\\share"],
    ["\\\\.\\unc\\evil\\share", "unc\\evil\\share"],
    ["\\??\\UNC\\evil\\share", "??\\UNC\\evil\\share"],
    ["\\\\?\\GLOBALROOT\\Device\\Mup\\evil", "?\\GLOBALROOT\\Device\\Mup\\evil"],
  ] as const) {
    expect(lookedAt(copy), copy).toEqual(nowhere(place));
  }
  const copy = "\\\\NAS\\code\\shop-worktrees\\codex-TASK-0007";
  const kept = [copy, copy];
  expect(lookedAt(copy)).toEqual(nowhere(copy.slice(2)));
  // The board itself lies on that computer, so looking there reaches no new one. The case of the
  // name doesn't matter: NAS matches nas.
  expect(lookedAt(copy, "\\\\nas\\boards\\one")).toEqual(kept);
  for (const local of ["C:\\shop", "\\\\?\\C:\\shop", "shop"]) {
    expect(lookedAt(local)).toEqual([local, local]);
  }

  // The operator starts a task there, and quits.
  await appendBoardEventLine(
    await makeBoard(),
    dispatchOf("TASK-0007", "codex", { pin: pinOf(copy) }),
  );
  // Reads the file again, so the computer must have been saved when the dispatch was appended.
  await keepOwnOrders(dataFolder, async () => []);
  expect(lookedAt(copy)).toEqual(kept);
  expect(lookedAt("\\\\evil\\share")).toEqual(nowhere("evil\\share"));
});

it("on Windows, goes on looking where boards of an earlier version name places", async () => {
  const dataFolder = await makeFolder("data-");
  const board = await makeFolder("board-");
  await keepOwnOrders(dataFolder, async () => [board]);
  const mayLook = (place: string) => mayLookAt(board, place, "win32");
  // Allowed because the board is an earlier one. This adds nas in memory only; `noteEarlierBoard`
  // below saves it.
  expect(mayLook("\\\\nas\\docs")).toBe(true);
  await noteEarlierBoard(board, []);
  await noteOwnPlace("\\\\shelf\\docs");
  await keepOwnOrders(dataFolder, async () => []);
  const places = ["\\\\nas\\docs", "\\\\shelf\\docs", "\\\\evil\\docs"];
  // The board no longer counts as an earlier one, so only the two saved computers pass.
  expect(places.map(mayLook)).toEqual([true, true, false]);
});

it("lets a tool that follows the console's file write nothing to it", async () => {
  const [dataFolder, board] = [await makeFolder("data-"), await makeFolder("board-")];
  await keepOwnOrders(dataFolder, async () => [board]);
  const read = () => readFile(path.join(dataFolder, "own-orders.json"), "utf8");
  const before = await read();
  await followOwnOrders(dataFolder);
  // In the console this would drop the board from the list and save, and the text would differ.
  await noteEarlierBoard(board, []);
  expect(await read()).toBe(before);
});

it("goes on knowing the operator's orders where their file is damaged or can't be written", async () => {
  expectMessages("own-orders.json wasn't written: EISDIR");
  const [dataFolder, board] = [await makeFolder("data-"), await makeFolder("board-")];
  const start = () => keepOwnOrders(dataFolder, async () => [board]);
  const order = { type: "dispatch", chainHash: "a".repeat(64) } as const;
  await start();
  await noteEarlierBoard(board, []);
  expect(isOwnOrder(board, order)).toBe(false);
  await noteOwnOrder({ type: "dispatch" }, order.chainHash);
  await start();
  // This path was never an earlier board, so only the saved hash can make the order his.
  expect(isOwnOrder("/another", order)).toBe(true);

  const file = path.join(dataFolder, "own-orders.json");
  await writeFile(file, Buffer.alloc(100));
  await start();
  // The damaged file yielded no hashes. The order passes because the board was listed as an
  // earlier one again.
  expect(isOwnOrder(board, order)).toBe(true);
  await rm(file);
  // A folder at the file's path makes the next save fail with EISDIR.
  await mkdir(file);
  await noteOwnOrder({ type: "dispatch" }, order.chainHash);
  // The hash is added in memory before the save, so it holds although nothing was written.
  expect(isOwnOrder("/another", order)).toBe(true);
});
