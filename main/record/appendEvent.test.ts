/*
 * Tests appending to a board's event log on real files, with a new temporary board for each test.
 * Every record carries the hash of the one before it, and two head records outside the log say
 * where the chain ends. The tests compare the written bytes, damage one of these files to see the
 * next append refused, or make single file calls fail after the record was saved.
 * `verifyEventChain` then confirms that the log still reads as one valid chain.
 */
import { mkdtemp, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, it } from "vitest";
import { JSON_MAX_LENGTH } from "../../common/lib/json.js";
import { expectMessages } from "../../common/lib/testing/expectMessages.js";
import { fileError } from "../platform/testing/fileHook.js";
import { appendBoardEventLine, recordedGuardSettingsRules } from "./appendEvent.js";
import { openBoardFolder } from "./boardPathSafety.js";
import { EventLogCrashLeftoversError, EventLogMissingError } from "./errors.js";
import { eventPathOf, verifyEventChain } from "./headRecords.js";
import { hookedEffects } from "./testing/fileHook.js";

/**
 * A fixed time, so that the written files can be compared letter by letter.
 */
const at = "2026-03-02T09:05:03.000Z";
const event = (id: string) => ({ id, type: "verify" as const, at });

let board: string;
let log: string;
beforeEach(async () => {
  board = await mkdtemp(join(tmpdir(), "board-"));
  log = eventPathOf(board);
});
afterEach(async () => {
  await rm(board, { recursive: true });
});

const read = (...names: string[]) => readFile(join(board, ...names), "utf8");

it("starts a record with its two head records and the era marker", async () => {
  // A folder that was never connected is refused, and the attempt must not leave anything in it,
  // not even a lock file.
  await expect(appendBoardEventLine(board, event("e-1"))).rejects.toThrow("isn't a board any more");
  expect(await readdir(board)).toEqual([]);

  await openBoardFolder(board, { connect: true });
  // A caller can't choose its place in the chain: position 7 and the invented hashes are replaced,
  // and the undefined member isn't written at all.
  const forged = {
    ...event("e-1"),
    chainHash: "x",
    chainPrev: "y",
    chainPosition: 7,
    gone: undefined,
  };
  // The hash is computed, so it is taken from the answer and then looked for in the log and both
  // head records.
  const { chainHash, ...first } = await appendBoardEventLine(board, forged);
  expect(first).toEqual({ chainPrev: null, chainPosition: 1 });
  expect(await read(".tavrin", "events.jsonl")).toBe(
    `{"id":"e-1","type":"verify","at":"${at}","chainPrev":null,"chainPosition":1,"chainHash":"${chainHash}"}\n`,
  );
  const head = `{
  "version": 1,
  "chainHash": "${chainHash}",
  "chainPosition": 1,
  "at": "${at}",
  "mirrorVersion": 1
}
`;
  expect(await read(".tavrin", "events.head.json")).toBe(head);
  expect(await read(".corvane-events.head.json")).toBe(head);
  expect(await read(".corvane-events.era.json")).toBe(
    '{\n  "version": 1,\n  "requiresMirroredAnchors": true\n}\n',
  );
  // The exact list also shows that no lock or temporary file stays behind.
  expect(await readdir(join(board, ".tavrin"))).toEqual(["events.head.json", "events.jsonl"]);
  expect(await appendBoardEventLine(board, event("e-2"))).toMatchObject({
    chainPrev: chainHash,
    chainPosition: 2,
  });
  expect(await verifyEventChain(log, { fresh: true })).toMatchObject({ valid: true, checked: 2 });
});

describe("on a board with records", () => {
  beforeEach(async () => {
    await openBoardFolder(board, { connect: true });
    // One after the other, because each record needs the hash of the previous one.
    for (const id of ["e-1", "e-2"]) await appendBoardEventLine(board, event(id));
  });

  // Each row has a name, the damage and the expected refusal, which is an error class or a part of
  // the message. The changed entry keeps its length, so its hash has to give it away. The
  // shortened log is a valid chain of one record, and only the head records, which still say 2,
  // show that something is gone.
  it.each([
    ["a removed log", () => rm(log), EventLogMissingError],
    ["half a line", () => writeFile(log, '{"id":', { flag: "a" }), EventLogCrashLeftoversError],
    [
      "a head record away",
      () => rm(join(board, ".corvane-events.head.json")),
      "backup head record is missing",
    ],
    [
      "a forged marker",
      () => writeFile(join(board, ".corvane-events.era.json"), "{}"),
      "the end of the board's record can't be confirmed now",
    ],
    [
      "a changed entry",
      async () => writeFile(log, (await readFile(log, "utf8")).replace("e-1", "e-0")),
      "isn't what was written to it",
    ],
    [
      "a shortened log",
      async () => writeFile(log, `${(await readFile(log, "utf8")).split("\n")[0]}\n`),
      "the end of the board's record can't be confirmed now",
    ],
  ])("refuses to extend %s", async (_, damage, refusal) => {
    await damage();
    // Null stands for a log that doesn't exist. After the removal, the refused append must
    // therefore not create a new one.
    const before = await readFile(log, "utf8").catch(() => null);
    await expect(appendBoardEventLine(board, event("e-3"))).rejects.toThrow(refusal);
    expect(await readFile(log, "utf8").catch(() => null)).toBe(before);
  });

  it("never writes a record that readers would refuse", async () => {
    const deep = JSON.parse(`${"[".repeat(3000)}${"]".repeat(3000)}`);
    await expect(appendBoardEventLine(board, { ...event("e-3"), deep })).rejects.toThrow(
      "too deep",
    );
    await expect(appendBoardEventLine(board, { ...event("e-3"), at: "soon" })).rejects.toThrow(
      "appendEventLine: at must read as a date",
    );
    // Values that JSON changes are hashed in the form in which they will be read.
    const odd = { ...event("e-3"), n: Number.NaN, when: new Date(0), "\ud800": "\udfff" };
    // NaN is written as null and the date as "1970-01-01T00:00:00.000Z". A hash over the original
    // values wouldn't match the line when it is read again.
    await appendBoardEventLine(board, odd);
    // Two records from the setup and this one make 3, so neither refused record reached the log.
    expect(await verifyEventChain(log)).toMatchObject({ valid: true, checked: 3 });
  });

  it("reports a record as saved even if the head records can't be updated", async () => {
    expectMessages("the board's head record couldn't be updated (EIO)");
    // The ending matches both head records, the one in `.tavrin` and the backup beside it. The log
    // itself is written as usual.
    const blocked = hookedEffects(({ name, file }) => {
      if (name === "rename" && file.endsWith("events.head.json")) throw fileError("EIO");
    });
    const appended = await appendBoardEventLine(board, event("e-3"), blocked);
    expect(appended).toMatchObject({ chainPosition: 3, headBehind: "EIO" });
    expect(appended.warning).toMatch(
      /^Saved, but the board's head record couldn't be updated \(EIO\)/,
    );
    // The record is in the log, so an error here would invite the caller to save it a second time.
    expect((await read(".tavrin", "events.jsonl")).match(/e-3/g)).toHaveLength(1);
    // The log is now one record ahead of its head records, and nothing more may be added in that
    // state.
    await expect(appendBoardEventLine(board, event("e-4"))).rejects.toThrow(
      EventLogCrashLeftoversError,
    );
  });

  it("joins the warnings of a failed read-back and of a lock that can't go yet", async () => {
    expectMessages("the log couldn't be read back", "still had the board's lock file open");
    // The failures begin only once the record was flushed to disk. Before that, the append has to
    // read the same files successfully.
    let landed = false;
    const blocked = hookedEffects(({ name, file }) => {
      if (name === "handle.datasync") landed = true;
      if (!landed || name !== "readFile") return;
      if (file === log) throw fileError("EBUSY");
      if (file.endsWith(".lock")) throw fileError("EPERM");
    });
    let now = 0;
    const appended = await appendBoardEventLine(board, event("e-3"), {
      ...blocked,
      // A clock that moves only when somebody pauses, so the retries use up their time without
      // real waiting.
      now: () => now,
      elapsed: () => now,
      pause: async (ms) => {
        now += ms;
      },
    });
    expect(appended.warning).toMatch(
      /^Saved, but the log couldn't be read back .*\(EBUSY\)\. Also, another program .*\(EPERM\)/,
    );
    // The head records were updated in spite of both warnings.
    expect(appended.headBehind).toBeUndefined();
  });

  it("names the guard rules on the record, or nothing when it can't be verified", async () => {
    expect(await recordedGuardSettingsRules(board)).toEqual([]);
    const changes = [{ rule: "b" }, { rule: "a" }, { rule: "b" }, {}];
    await appendBoardEventLine(board, { ...event("e-3"), type: "guard_settings", changes });
    // Rules come in the order of their first mention, without repeats, and the change that names
    // no rule is skipped.
    expect(await recordedGuardSettingsRules(board)).toEqual(["b", "a"]);
    await rm(join(board, ".tavrin", "events.head.json"));
    // Null differs from the empty list above: the rules are unknown, not absent.
    expect(await recordedGuardSettingsRules(board)).toBeNull();
  });
});

it("refuses a record that no reader would take", async () => {
  await openBoardFolder(board, { connect: true });
  // The note alone has the maximum length, so the rest of the record takes the line over it.
  const long = { ...event("e-1"), note: "a".repeat(JSON_MAX_LENGTH) };
  await expect(appendBoardEventLine(board, long)).rejects.toThrow("longer than any reader accepts");
  await appendBoardEventLine(board, event("e-2"));
  // The length of 1 shows that the refused record left nothing behind and that the next one could
  // start the chain.
  expect(await verifyEventChain(log)).toMatchObject({ valid: true, length: 1 });
});
