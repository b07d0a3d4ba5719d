/*
 * Damages a board's log, its two head records or its marker, and tests that `verifyEventChain`
 * reports it and that a further append is refused. The edits put the old file times back, so a
 * change has to be found by content. Other tests cover a marker that is missing or held open, and
 * boards whose log began before the head records.
 */
import { readFile, rm, stat, utimes, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, it } from "vitest";
import { fileError } from "../platform/testing/fileHook.js";
import { realEffects } from "./effects.js";
import { computeChainHash } from "./eventChain.js";
import { eventPathOf, verifyEventChain } from "./headRecords.js";
import { appendRecord, makeBoard } from "./testing/boards.js";
import { hookedEffects } from "./testing/fileHook.js";

const LOG = ".tavrin/events.jsonl";
const LOCAL = ".tavrin/events.head.json";
const GUARD = ".corvane-events.head.json";
const MARKER = ".corvane-events.era.json";

async function edit(file: string, change: (text: string) => string) {
  const { atime, mtime } = await stat(file);
  await writeFile(file, change(await readFile(file, "utf8")));
  // Has to come after the write, which sets a new modification time.
  await utimes(file, atime, mtime);
}

/** Changes the lines of the log and restores its times. */
const editLines = (change: (lines: string[]) => string[]) => (board: string) =>
  edit(eventPathOf(board), (text) => change(text.split(/(?<=\n)/)).join(""));
/** Another record with a right hash, in place of this one. */
function rewrite(line: string): string {
  // The old hash is taken out before the new one is computed. The new line fits the chain by
  // itself, so only the head records can show that it was replaced.
  const { chainHash: _, ...record } = { ...JSON.parse(line), id: "e-9" };
  return `${JSON.stringify({ ...record, chainHash: computeChainHash(record, record.chainPrev) })}\n`;
}
/**
 * Changes both files alike, so they still agree with each other.
 */
const editHeads = (change: (text: string) => string) => (board: string) =>
  Promise.all([LOCAL, GUARD].map((name) => edit(join(board, name), change)));
const remove =
  (...names: string[]) =>
  (board: string) =>
    Promise.all(names.map((name) => rm(join(board, name))));

// `recordsValid` tells the two kinds of damage apart. When it is false, the chain itself breaks
// and `brokenAt` is the index of the bad line. When it is true, the remaining lines fit together
// but not with the files beside them, and `brokenAt` is the number of records left: 2 for the
// older copy, 0 without a log.
it.each<[string, (board: string) => Promise<unknown>, boolean, number]>([
  ["one changed character", editLines((l) => l.map((t) => t.replace("e-2", "e-9"))), false, 1],
  ["two lines swapped", editLines(([a = "", b = "", c = ""]) => [a, c, b]), false, 1],
  ["an older copy of the log", editLines((lines) => lines.slice(0, 2)), true, 2],
  ["one head record gone", remove(GUARD), true, 3],
  ["the log and both head records gone", remove(LOG, LOCAL, GUARD), true, 0],
  [
    "the last entry rewritten",
    editLines(([a = "", b = "", c = ""]) => [a, b, rewrite(c)]),
    true,
    3,
  ],
  ["both head records and the marker gone", remove(LOCAL, GUARD, MARKER), true, 3],
  [
    "heads of another version",
    editHeads((t) => t.replace('mirrorVersion": 1', 'mirrorVersion": 2')),
    true,
    3,
  ],
  ["heads of another time", editHeads((t) => t.replace("09:05:03", "09:05:04")), true, 3],
  ["a marker without its promise", (b) => writeFile(join(b, MARKER), '{"version":1}'), true, 3],
])("sees tampering: %s", async (_, tamper, recordsValid, brokenAt) => {
  const board = await makeBoard(3);
  const log = eventPathOf(board);
  // Checks the whole board first, so the later check also proves that this good result isn't
  // reused after the damage.
  expect(await verifyEventChain(log)).toMatchObject({ valid: true, checked: 3, brokenAt: null });
  await tamper(board);
  const bytes = await readFile(log).catch(() => null);
  expect(await verifyEventChain(log)).toMatchObject({ valid: false, recordsValid, brokenAt });
  await expect(appendRecord(board, "e-4")).rejects.toThrow();
  // The refused append must leave the log byte for byte as it was. Where the log was removed, both
  // reads give null, so it must not be created anew either.
  expect(await readFile(log).catch(() => null)).toEqual(bytes);
});

it("gives older head records their marker, and waits for one that is held open", async () => {
  const board = await makeBoard(1);
  const log = eventPathOf(board);
  const marker = await readFile(join(board, MARKER));
  await rm(join(board, MARKER));
  expect(await verifyEventChain(log)).toMatchObject({ valid: true });
  expect(await readFile(join(board, MARKER))).toEqual(marker);

  // Simulates a marker that can't be read until `heldMs` have passed on a clock that only `pause`
  // moves, so the test doesn't really wait.
  const heldFor = (heldMs: number) => {
    let now = 0;
    const { files } = hookedEffects(({ name, file }) => {
      if (name === "readFile" && file.endsWith(MARKER) && now < heldMs) throw fileError("EBUSY");
    });
    const pause = async (ms: number) => {
      now += ms;
    };
    return { ...realEffects, files, now: () => now, elapsed: () => now, pause };
  };
  expect(await verifyEventChain(log, { effects: heldFor(300) })).toMatchObject({ valid: true });
  // Together with the line above, this sets bounds on the patience: a file held for 300 ms is
  // waited for, one held for 600 ms is not.
  expect(await verifyEventChain(log, { effects: heldFor(600) })).toMatchObject({ valid: false });
});

it("reads a board from before the head records, and accepts any layout", async () => {
  const board = await makeBoard();
  const log = eventPathOf(board);
  await writeFile(log, '{"type":"note"}\n');
  expect(await verifyEventChain(log)).toMatchObject({ valid: true, checked: 0, length: 1 });
  // The older line has no hash and counts only in `length`. The new record is the first of the
  // chain although it is on the second line, so 1 is checked out of 2.
  await appendRecord(board, "e-1");
  const head = JSON.parse(await readFile(join(board, LOCAL), "utf8"));
  // Adds an unknown member in front and drops the spacing in one head record only. It must be
  // judged by its values, not by its exact text.
  await writeFile(join(board, LOCAL), JSON.stringify({ note: "kept", ...head }));
  expect(await verifyEventChain(log)).toMatchObject({ valid: true, checked: 1, length: 2 });
});
