/*
 * Exercises the clearing of a board's append lock on real files, with real child processes as lock
 * holders and as competing Clears. Many tests begin with a lock whose holder was killed, or write
 * a lease by hand to reach a certain judgement. They then check three things together: the answer
 * to the caller, the records of Clears on the chain, and the lock files left in the board's
 * folder. Hooked effects replace the lease in the middle of a Clear, which timing alone couldn't
 * do reliably.
 */
import { once } from "node:events";
import { readdir, readFile, rename, utimes, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, it } from "vitest";
import { clearStaleEventLock, diagnoseEventLock } from "./clearLock.js";
import { realEffects } from "./effects.js";
import { eventPathOf, walkAnchoredEventChain } from "./headRecords.js";
import { appendRecord, makeBoard } from "./testing/boards.js";
import { hookedEffects } from "./testing/fileHook.js";
import { runWriter, startHolder } from "./testing/secondWriter.js";

const lockOf = (board: string) => `${eventPathOf(board)}.append.lock`;
const mutexOf = (board: string) => `${eventPathOf(board)}.clear.lock`;
/**
 * Matches ".lock" anywhere in the name, so files that a Clear renamed, such as
 * "events.jsonl.append.lock.clearing-…", count as left behind too.
 */
const lockFilesOf = async (board: string) =>
  (await readdir(join(board, ".tavrin"))).filter((name) => name.includes(".lock"));
const clearsOf = async (board: string) =>
  (await walkAnchoredEventChain(eventPathOf(board))).chained.filter(
    ({ action }) => action === "clear_stale_event_lock",
  );

/**
 * SIGKILL gives the holder no chance to release its lock, so the lock file stays. Waiting for
 * "close" matters: until the process has ended, its pid could still be judged alive.
 */
async function makeWedgedBoard() {
  const board = await makeBoard(1);
  const holder = await startHolder(board);
  holder.kill("SIGKILL");
  await once(holder, "close");
  return { board, pid: holder.pid };
}

it("makes one Clear and one record of two requests at once", async () => {
  const { board, pid } = await makeWedgedBoard();
  expect(await diagnoseEventLock(board)).toMatchObject({
    locked: true,
    holderAlive: false,
    note: "holder process is not running",
  });
  const { acquiredAt } = JSON.parse(await readFile(lockOf(board), "utf8"));
  // Neither call is awaited first, so the second finds the promise of the first in
  // `clearsInFlight` and shares its result.
  const clears = [clearStaleEventLock(board), clearStaleEventLock(board)];
  expect(await Promise.all(clears)).toEqual([{ ok: true }, { ok: true }]);
  const records = await clearsOf(board);
  expect(records).toHaveLength(1);
  expect(records[0]).toMatchObject({
    clearedPid: pid,
    lockAcquiredAt: acquiredAt,
    holderReason: "probe_dead",
  });
  // A pid found dead doesn't rest on the clock, so `clearRecord` leaves `confirmed` undefined.
  expect(records[0]).not.toHaveProperty("confirmed");
  expect(await lockFilesOf(board)).toEqual([]);
  await appendRecord(board, "e-2");
});

it("makes one record of the Clears of two programs", async () => {
  const { board } = await makeWedgedBoard();
  const ends = await Promise.all([runWriter("clear", board), runWriter("clear", board)]);
  // One success is enough. The other program may be refused because of the Clear lock, or come
  // later and find no lock at all. The number of records is what must be exact.
  expect(ends.map(({ answer }) => answer)).toContainEqual({ ok: true });
  expect(await clearsOf(board)).toHaveLength(1);
  await appendRecord(board, "e-2");
});

it("does nothing where no lock is", async () => {
  const board = await makeBoard();
  expect(await diagnoseEventLock(board)).toMatchObject({ locked: false, note: "" });
  expect(await clearStaleEventLock(board)).toEqual({ ok: true });
  expect(await readdir(join(board, ".tavrin"))).toEqual([]);
});

it("never takes a lock whose holder may be alive", async () => {
  const board = await makeBoard();
  const holder = await startHolder(board);
  const lease = await readFile(lockOf(board), "utf8");
  // Under another host name the lease looks foreign, so its pid can't be judged here. Confirmation
  // doesn't help in either case.
  const elsewhere = { ...realEffects, hostName: () => "elsewhere" };
  for (const effects of [realEffects, elsewhere]) {
    expect(await clearStaleEventLock(board, { confirmed: true, effects })).toEqual({
      ok: false,
      reason: expect.stringContaining("alive or unknown"),
    });
  }
  expect(await readFile(lockOf(board), "utf8")).toBe(lease);
  holder.stdin.end();
  await once(holder, "close");
});

// Each row names the operation before which the lease is replaced, and a part of the refusal that
// must follow.
it.each([
  ["before it is read again", "readFile", "nothing was moved"],
  ["before it is moved", "rename", "so it was put back"],
])("leaves a lease that changed %s", async (_, operation, reason) => {
  const { board } = await makeWedgedBoard();
  const fresh = '{"pid":1}\n';
  let reads = 0;
  const effects = hookedEffects(async ({ name, file }) => {
    if (name !== operation || !file.startsWith(lockOf(board))) return;
    // The first read of the lock file belongs to the judgement. The second is the comparison just
    // before the rename, and the lease must change before that one.
    if (name === "readFile" && ++reads !== 2) return;
    // Writing elsewhere and renaming puts the new lease in place in one step, as a different file.
    await writeFile(join(board, "fresh"), fresh);
    await rename(join(board, "fresh"), lockOf(board));
  });
  const answer = await clearStaleEventLock(board, { effects });
  expect(answer).toMatchObject({ ok: false, reason: expect.stringContaining(reason) });
  expect(await readFile(lockOf(board), "utf8")).toBe(fresh);
  expect(await lockFilesOf(board)).toEqual(["events.jsonl.append.lock"]);
});

it("asks before it clears a lock that only a clock calls dead", async () => {
  const board = await makeBoard();
  // The epoch lies before any boot, so the empty file counts as unreadable and older than this
  // boot.
  const longAgo = new Date(0);
  await writeFile(lockOf(board), "");
  await utimes(lockOf(board), longAgo, longAgo);
  expect(await clearStaleEventLock(board)).toMatchObject({ ok: false, needsConfirmation: true });
  expect(await clearStaleEventLock(board, { confirmUnreadable: true })).toEqual({ ok: true });

  // This pid is running but the time lies before the boot, so the two signs contradict each other
  // and the operator has to decide.
  const lease = `{"pid":${process.pid},"acquiredAt":"1970-01-01T00:00:00.000Z"}`;
  await writeFile(lockOf(board), lease);
  expect(await diagnoseEventLock(board)).toMatchObject({ needsConfirmation: true });
  expect(await clearStaleEventLock(board)).toMatchObject({
    reason: expect.stringContaining(`the lock names pid ${process.pid}, which is running`),
  });
  expect(await clearStaleEventLock(board, { confirmed: true })).toEqual({ ok: true });

  expect(await clearsOf(board)).toMatchObject([
    { clearedPid: null, holderReason: "unreadable_predates_boot", unreadableLease: true },
    { clearedPid: process.pid, holderReason: "predates_boot_pid_running", confirmed: true },
  ]);
});

it("takes over the lock file of a Clear that was left behind, and waits for one that runs", async () => {
  const { board, pid } = await makeWedgedBoard();
  // The parent is a running process other than this one, so the Clear lock counts as held, and
  // `confirmed` can't override that.
  await writeFile(mutexOf(board), `{"pid":${process.ppid}}`);
  expect(await clearStaleEventLock(board, { confirmed: true })).toEqual({
    ok: false,
    reason: expect.stringContaining(`another Clear is running on this board right now`),
  });
  // An empty file changed just now names nobody and doesn't predate the boot, so it takes a
  // confirmation.
  await writeFile(mutexOf(board), "");
  expect(await clearStaleEventLock(board)).toMatchObject({ needsConfirmation: true });
  // The killed holder's pid is known to be dead, so this file is taken over without asking.
  await writeFile(mutexOf(board), `{"pid":${pid}}`);
  expect(await clearStaleEventLock(board)).toEqual({ ok: true });
  expect(await lockFilesOf(board)).toEqual([]);
});
