/*
 * Exercises crash recovery of a board's event log on real files, partly with writers in separate
 * processes that can be killed or limited. The first suite kills a command at one file change
 * after another and requires the board to take records again. The second damages a small board in
 * one way per row and holds the diagnosis against what the repair then does. The tests after them
 * cover a full disk, a repair that fails near its end, and old temporary files. Each test builds
 * its own board, so no files are shared between tests.
 */
import { createHash } from "node:crypto";
import { once } from "node:events";
import { appendFile, cp, readdir, readFile, rm, utimes, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { describe, expect, it } from "vitest";
import type { JsonObject } from "../../common/lib/json.js";
import { expectMessages } from "../../common/lib/testing/expectMessages.js";
import { fileError } from "../platform/testing/fileHook.js";
import { makeFolder } from "../platform/testing/folders.js";
import { whenRecordsReleased, withEventLogLock } from "./appendLock.js";
import { clearStaleEventLock, diagnoseEventLock } from "./clearLock.js";
import { diagnoseCrashLeftovers } from "./crashDiagnosis.js";
import { repairCrashLeftovers } from "./crashRepair.js";
import { realEffects } from "./effects.js";
import { eventPathOf, verifyEventChain } from "./headRecords.js";
import { appendRecord, makeBoard } from "./testing/boards.js";
import { hookedEffects } from "./testing/fileHook.js";
import { runWriter, startHolder } from "./testing/secondWriter.js";

const logOf = (board: string) => readFile(eventPathOf(board), "utf8");
/**
 * The filter drops the empty string after the final line feed. A cut-off line makes JSON.parse
 * throw, so this is for logs whose lines are all whole JSON.
 */
const recordsOf = async (board: string): Promise<JsonObject[]> =>
  (await logOf(board))
    .split("\n")
    .filter(Boolean)
    .map((line) => JSON.parse(line));
/**
 * This head record lies beside the .tavrin folder, not in it. Findings about it have kinds that
 * begin with guard_anchor, while those about the one in .tavrin begin with local_anchor.
 */
const guardHead = (board: string) => join(board, ".corvane-events.head.json");

describe("a writer killed before any of its file operations", () => {
  it.each([
    ["append", async () => {}],
    [
      "repair",
      async (board: string) => {
        // Putting the old head record back after e-3 leaves it one record behind, and the cut-off
        // line adds a torn tail. The repair then has both a log to cut and a head to move, so the
        // kills reach both kinds of work.
        const old = await readFile(guardHead(board));
        await appendRecord(board, "e-3");
        await writeFile(guardHead(board), old);
        await appendFile(eventPathOf(board), '{"id":"cut off');
      },
    ],
    [
      "clear",
      async (board: string) => {
        // The killed holder can't release its lock, so the lock stays in the folder that is
        // copied. Waiting for "close" makes sure that the process is gone before a copy is used.
        const holder = await startHolder(board);
        holder.kill("SIGKILL");
        await once(holder, "close");
      },
    ],
  ] as const)(
    "%s: the board takes records again",
    async (command, prepare) => {
      const start = await makeBoard(2);
      await prepare(start);
      const folder = await makeFolder();
      const copyAndRun = async (dieAt: number) => {
        const board = join(folder, String(dieAt));
        // Every run gets its own copy of the prepared board, with the file times kept, so all kill
        // points start from the same state.
        await cp(start, board, { recursive: true, preserveTimestamps: true });
        return { board, end: await runWriter(command, board, { dieAt }) };
      };
      // Points count from 1, so 0 kills nothing and the run reports how many changes the command
      // makes. If it reported none, the default of 0 would fail the next check instead of leaving
      // an empty list of points that passes.
      const { changes = 0 } = (await copyAndRun(0)).end;
      expect(changes).toBeGreaterThan(10);

      const points = Array.from({ length: changes }, (_, index) => index + 1);
      // Four of these loops share one list of points. shift runs without a pause, so no point is
      // taken twice: with 12 changes the loops begin at 1, 2, 3 and 4, and the first to finish
      // takes 5. Folders are named after the point, so runs don't meet.
      const next = async (): Promise<void> => {
        const dieAt = points.shift();
        if (dieAt === undefined) return;
        const { board, end } = await copyAndRun(dieAt);
        // A run that ended by itself would mean that its kill point was never reached, and
        // recovery would prove nothing.
        expect(end.signal).toBe("SIGKILL");
        await recover(board);
        return next();
      };
      await Promise.all([next(), next(), next(), next()]);
    },
    120_000,
  );

  // Follows the operator's way out: clear the lock if there is one, repair if the diagnosis asks
  // for it, then append. The lock has to go first, because the diagnosis answers busy while it is
  // taken, and that would fail the check for "repairable".
  async function recover(board: string) {
    const before = await readFile(eventPathOf(board));
    if ((await diagnoseEventLock(board)).locked) {
      expect(await clearStaleEventLock(board)).toEqual({ ok: true });
    }
    const { state } = await diagnoseCrashLeftovers(board);
    if (state !== "clean") {
      expect(state).toBe("repairable");
      expect(await repairCrashLeftovers(board)).toMatchObject({ ok: true });
    }
    await appendRecord(board, "after");
    expect(await verifyEventChain(eventPathOf(board), { fresh: true })).toMatchObject({
      valid: true,
    });

    const records = await recordsOf(board);
    // These two records were whole before the command started, so no kill point may cost them.
    expect(records.slice(0, 2).map(({ id }) => id)).toEqual(["e-1", "e-2"]);
    // Depending on where the kill came, the record may have landed or not, but recovery must not
    // leave it in the log twice.
    expect(records.filter(({ id }) => id === "record-1").length).toBeLessThanOrEqual(1);
    // Everything that was cut from the log is in a separate file, whose hash is on the record.
    const text = await logOf(board);
    const kept = (await readdir(join(board, ".tavrin"))).filter((name) => name.includes(".torn-"));
    // A name with .tmp- belongs to a file that was still being written at the kill, so no record
    // has to name it.
    for (const name of kept.filter((file) => !file.includes(".tmp-"))) {
      const bytes = await readFile(join(board, ".tavrin", name));
      expect(text).toContain(createHash("sha256").update(bytes).digest("hex"));
      expect(text).toContain(name);
    }
    // The cut is made in bytes, just after the last line feed: for "a\n{" that feed is at 1, so
    // bytes 0 and 1 are kept. Recovery may only remove what follows it, and everything before must
    // stay byte for byte at the start of the log.
    const whole = before.subarray(0, before.lastIndexOf("\n") + 1);
    expect(text.startsWith(whole.toString())).toBe(true);
  }
});

describe("the diagnosis", () => {
  const edit = async (file: string, change: (text: string) => string) =>
    writeFile(file, change(await readFile(file, "utf8")));
  const localHead = (board: string) => join(board, ".tavrin", "events.head.json");
  // Makes a head record for the record at a position counted from 1. On the board of three,
  // namesRecord(2) takes the hash and time of e-2, so that head is one behind e-3, and
  // namesRecord(1) makes it two behind.
  const namesRecord = (position: number) => async (board: string, file: string) => {
    const { chainHash, at } = (await recordsOf(board))[position - 1] ?? {};
    await writeFile(
      file,
      JSON.stringify({ version: 1, chainHash, chainPosition: position, at, mirrorVersion: 1 }),
    );
  };

  // The columns are the name, the damage, the expected state and the expected kinds of finding.
  // Kinds are compared in order and in full, and a board that can't be repaired lists none.
  it.each<[string, (board: string) => Promise<unknown>, string, string[]]>([
    ["nothing", async () => {}, "clean", []],
    ["a partial line", (b) => appendFile(eventPathOf(b), "{"), "repairable", ["torn_tail"]],
    [
      "a missing line ending",
      (b) => edit(eventPathOf(b), (text) => text.trimEnd()),
      "repairable",
      ["unterminated_last_line"],
    ],
    [
      "a whole last line that no head record names",
      async (b) => {
        // Here e-3 is complete JSON without a line ending, and both heads stop at e-2, so it
        // counts as torn and is cut off. In the row above, the heads still name e-3, so its line
        // is only finished.
        await namesRecord(2)(b, localHead(b));
        await namesRecord(2)(b, guardHead(b));
        await edit(eventPathOf(b), (text) => text.trimEnd());
      },
      "repairable",
      ["torn_tail"],
    ],
    [
      "both head records one behind",
      async (b) => {
        // A gap of one record can be repaired by moving the heads forward. The row with a head two
        // behind shows that a wider gap is refused.
        await namesRecord(2)(b, localHead(b));
        await namesRecord(2)(b, guardHead(b));
      },
      "repairable",
      ["local_anchor_behind", "guard_anchor_behind"],
    ],
    [
      "an unreadable head record",
      (b) => writeFile(localHead(b), "?"),
      "repairable",
      ["local_anchor_unreadable"],
    ],
    ["a missing head record", (b) => rm(guardHead(b)), "repairable", ["guard_anchor_missing"]],
    ["a head record two behind", (b) => namesRecord(1)(b, guardHead(b)), "not_repairable", []],
    ["a foreign head record", (b) => writeFile(guardHead(b), "[]"), "not_repairable", []],
    [
      "both head records missing",
      (b) => Promise.all([rm(guardHead(b)), rm(localHead(b))]),
      "not_repairable",
      [],
    ],
    [
      "a changed record",
      (b) => edit(eventPathOf(b), (t) => t.replace("e-2", "e-X")),
      "not_repairable",
      [],
    ],
    [
      "a shortened log",
      (b) => edit(eventPathOf(b), (t) => `${t.split("\n")[0]}\n`),
      "not_repairable",
      [],
    ],
    ["a missing log", (b) => rm(eventPathOf(b)), "not_repairable", []],
    [
      "a forged marker",
      (b) => writeFile(join(b, ".corvane-events.era.json"), "{}"),
      "not_repairable",
      [],
    ],
  ])("of %s", async (_, damage, state, kinds) => {
    const board = await makeBoard(3);
    await damage(board);
    const diagnosis = await diagnoseCrashLeftovers(board);
    expect(diagnosis).toMatchObject({ state });
    expect(diagnosis.findings.map(({ kind }) => kind)).toEqual(kinds);

    // One row removes the log. Turning the failed read into null on both sides lets the comparison
    // below also show that a refused repair didn't create one.
    const before = await logOf(board).catch(() => null);
    const repair = await repairCrashLeftovers(board);
    if (state === "not_repairable") {
      expect(repair).toEqual({ ok: false, reason: diagnosis.summary });
      expect(await logOf(board).catch(() => null)).toBe(before);
    } else {
      expect(repair).toMatchObject({ ok: true, repaired: kinds });
      expect(await verifyEventChain(eventPathOf(board))).toMatchObject({ valid: true });
    }
  });

  it("names kept files that no repair recorded, and appends go on", async () => {
    const board = await makeBoard(1);
    const kept = join(board, ".tavrin", "events.jsonl.torn-20260302T090503-00ffaa");
    await writeFile(kept, "half");
    // Upper-case hex digits don't fit the pattern of kept names, so this file must appear in
    // neither the summary nor the repair record.
    await writeFile(kept.replace("00ffaa", "00FFAA"), "no kept file");
    await appendRecord(board, "e-2");
    expect(await diagnoseCrashLeftovers(board)).toMatchObject({
      state: "repairable",
      summary: expect.stringMatching(/^A kept partial-record file .*-00ffaa \(4 bytes\)/),
    });
    // Nothing is cut from the log here, hence 0 bytes and no file of its own. The repair only
    // enters the earlier file, "half" with its 4 bytes, and after that the board counts as clean.
    await repairCrashLeftovers(board);
    expect((await recordsOf(board)).at(-1)).toMatchObject({
      quarantinedBytes: 0,
      quarantineFile: null,
      recordedQuarantines: [{ file: "events.jsonl.torn-20260302T090503-00ffaa", bytes: 4 }],
    });
    expect(await diagnoseCrashLeftovers(board)).toMatchObject({ state: "clean" });
  });

  it("reads an unchanged board once, and makes nothing on a folder without a record", async () => {
    const board = await makeBoard(2);
    let reads = 0;
    const effects = hookedEffects(({ name }) => {
      if (name === "readFile" || name === "open") reads++;
    });
    await diagnoseCrashLeftovers(board, effects);
    expect(reads).toBeGreaterThan(0);
    // With the counter back at 0, the second diagnosis must answer from what the first one
    // remembered, without opening a file.
    reads = 0;
    await diagnoseCrashLeftovers(board, effects);
    expect(reads).toBe(0);

    const folder = await makeFolder();
    expect(await diagnoseCrashLeftovers(folder)).toMatchObject({ state: "clean" });
    expect(await readdir(folder)).toEqual([]);
  });

  it("answers busy while the lock is taken, and tells why", async () => {
    const board = await makeBoard(1);
    const holder = await startHolder(board);
    expect(await diagnoseCrashLeftovers(board)).toMatchObject({ state: "busy", reason: "writer" });
    // A process id says nothing about another computer, so under a different host name the same
    // lock can't be judged and the reason becomes unknown.
    const elsewhere = { ...realEffects, hostName: () => "elsewhere" };
    expect(await diagnoseCrashLeftovers(board, elsewhere)).toMatchObject({ reason: "unknown" });
    holder.kill("SIGKILL");
    await once(holder, "close");
    expect(await diagnoseCrashLeftovers(board)).toMatchObject({ reason: "wedged" });
    await clearStaleEventLock(board);
    // Only creating the lock file fails, as on a full disk. The clean answer afterwards shows that
    // the failed attempt left no lock behind.
    const full = hookedEffects(({ name, file }) => {
      if (name === "open" && file.includes(".append.lock")) throw fileError("ENOSPC");
    });
    expect(await diagnoseCrashLeftovers(board, full)).toMatchObject({ reason: "lock_unavailable" });
    expect(await diagnoseCrashLeftovers(board)).toMatchObject({ state: "clean" });
  });

  it("is finished before the process may end, and doesn't wait for a writer", async () => {
    const board = await makeBoard(1);
    const ending: Promise<string[]>[] = [];
    // At the first read of the log, in the middle of the diagnosis, this starts waiting for the
    // release of all records and then lists the folder. A lock file in that list would mean the
    // wait had ended too early.
    const effects = hookedEffects(({ name, file }) => {
      if (name !== "readFile" || file !== eventPathOf(board) || ending.length > 0) return;
      ending.push(whenRecordsReleased().then(() => readdir(join(board, ".tavrin"))));
    });
    expect(await diagnoseCrashLeftovers(board, effects)).toMatchObject({ state: "clean" });
    expect(await Promise.all(ending)).toEqual([["events.head.json", "events.jsonl"]]);

    // The diagnosis runs inside the lock's own callback, so if it waited for the lock, neither
    // could ever finish.
    await withEventLogLock(eventPathOf(board), async () => {
      await appendFile(eventPathOf(board), "{");
      expect(await diagnoseCrashLeftovers(board)).toMatchObject({ reason: "writer" });
    });
  });
});

it("repairs a line that a full disk cut off, once there is space", async () => {
  const board = await makeBoard(1);
  // The line of 300,000 characters can't fit under a limit of 256 KiB, which is 262,144 bytes, so
  // the log ends exactly at the limit in the middle of a record.
  const full = { textLength: 300_000, largestFileKiB: 256 };
  expect((await runWriter("append", board, full)).error).toMatch(/^EFBIG/);
  expect((await logOf(board)).length).toBe(256 * 1024);
  await expect(appendRecord(board, "e-2")).rejects.toThrow(
    "refusing to append until it is repaired",
  );
  expect((await runWriter("repair", board)).answer).toMatchObject({ ok: true });
  expect((await recordsOf(board)).map(({ id }) => id)).toEqual([
    "e-1",
    expect.stringMatching(/^crash-repair-/),
  ]);
});

it("says what a repair that couldn't finish has done", async () => {
  expectMessages("the board's head record couldn't be updated (EIO)");
  const board = await makeBoard(2);
  await appendFile(eventPathOf(board), "{");
  // Only the last rename is blocked, so the cut and the repair record are already in place. That
  // is why the second repair finds nothing but the backup head record behind.
  const blocked = hookedEffects(({ name, file }) => {
    if (name === "rename" && file === guardHead(board)) throw fileError("EIO");
  });
  // The \1 requires the closing sentence to name the same file as the list of finished steps.
  expect(await repairCrashLeftovers(board, blocked)).toMatchObject({
    ok: false,
    incomplete: true,
    reason: expect.stringMatching(
      /^repair incomplete: the repair was recorded, but .*\(EIO\)\. Already done: set the partial record aside in (\S+); cut the log back to its last whole record; recorded the repair\. The partial record is kept in \1\. Run/,
    ),
  });
  expect(await repairCrashLeftovers(board)).toMatchObject({ repaired: ["guard_anchor_behind"] });
});

it("sweeps what a killed writer left, once it is old", async () => {
  const board = await makeBoard(1);
  const left = async (name: string, minutes: number) => {
    const file = join(board, name);
    await writeFile(file, "");
    const time = new Date(Date.now() - minutes * 60_000);
    await utimes(file, time, time);
  };
  await left(".tavrin/events.head.json.tmp-4194305-00ff00ff", 11);
  await left(".corvane-events.era.json.tmp-4194305-00ff00ff", 11);
  // Each of these stays for one reason: it is under the age limit, its process id is that of a
  // running process, its suffix has seven digits instead of eight, or its suffix is in upper case.
  const staying = [
    ["events.head.json.tmp-4194305-11111111", 9],
    [`events.head.json.tmp-${process.pid}-22222222`, 11],
    ["events.head.json.tmp-4194305-3333333", 11],
    ["events.head.json.tmp-4194305-AAAAAAAA", 11],
  ] as const;
  for (const [name, minutes] of staying) await left(`.tavrin/${name}`, minutes);
  // The board has no damage, so this also shows that the sweep happens when there is nothing to
  // repair.
  await repairCrashLeftovers(board);
  const names = [...(await readdir(board)), ...(await readdir(join(board, ".tavrin")))];
  expect(names.filter((name) => name.includes(".tmp-")).sort()).toEqual(
    staying.map(([name]) => name).sort(),
  );
});
