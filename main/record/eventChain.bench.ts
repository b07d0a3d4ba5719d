/*
 * Times log checks, appends and crash diagnosis on three boards made once and shared by the
 * benches: empty, 5,000 and 50,000 records. Most results are ratios, such as to one plain read and
 * hash of the same log, so that they depend less on the machine's speed. The appends really
 * lengthen the shared logs, so a bench can't count on an exact number of lines.
 */
import { createHash } from "node:crypto";
import { mkdtemp, readFile, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, describe } from "vitest";
import { benchLimit, median, medianMs } from "../../tools/benchLimits.js";
import { appendBoardEventLine } from "./appendEvent.js";
import { openBoardFolder } from "./boardPathSafety.js";
import { diagnoseCrashLeftovers } from "./crashDiagnosis.js";
import { eventPathOf, verifyEventChain } from "./headRecords.js";
import { hookedEffects } from "./testing/fileHook.js";
import { sampleEvent, writeLongLog } from "./testing/longLog.js";

const folder = await mkdtemp(join(tmpdir(), "bench-"));
afterAll(() => rm(folder, { recursive: true }));

async function makeBoard(records: number): Promise<string> {
  const board = await mkdtemp(join(folder, "board-"));
  await openBoardFolder(board, { connect: true });
  // With zero records nothing is written here, so the empty board shows the cost of an append
  // without a long log.
  if (records > 0) await writeLongLog(board, records);
  return board;
}

const [empty, short, long] = [await makeBoard(0), await makeBoard(5000), await makeBoard(50_000)];

/** Reads the long log and computes its SHA-256, each once. */
const pass = async () =>
  createHash("sha256")
    .update(await readFile(eventPathOf(long)))
    .digest("hex");

const check = (board: string) => verifyEventChain(eventPathOf(board));
const checkAll = (board: string) => verifyEventChain(eventPathOf(board), { fresh: true });
const append = (board: string) =>
  appendBoardEventLine(board, { id: "e", type: "verify", at: "2026-03-02", ...sampleEvent(1) });

describe("a record of 50,000 entries", () => {
  benchLimit("check of an unchanged log, in passes", 1.9, async () => {
    // Untimed, so that a result can already be remembered when the timed checks begin.
    await check(long);
    const [checkMs = 0, passMs = 0] = await medianMs(() => check(long), pass);
    return checkMs / passMs;
  });

  benchLimit("append, in passes more than on an empty board", 3, async () => {
    await append(long);
    const [longMs = 0, emptyMs = 0, passMs = 0] = await medianMs(
      () => append(long),
      () => append(empty),
      pass,
    );
    // Subtracting the empty board's time leaves what the log's length adds: (250 ms - 10 ms) / 100
    // ms gives 2.4 passes.
    return (longMs - emptyMs) / passMs;
  });

  benchLimit("first check, against one of 5,000 entries", 20, async () => {
    const [longMs = 0, shortMs = 0] = await medianMs(
      () => checkAll(long),
      () => checkAll(short),
    );
    // Ten times the entries give about 10 if the cost grows evenly, and about 100 if it grows with
    // the square.
    return longMs / shortMs;
  });

  benchLimit(
    "longest stretch without a turn for other work",
    50,
    async () => {
      const stretches: number[] = [];
      for (let round = 0; round < 7; round++) {
        let longest = 0;
        let last = performance.now();
        const turns = setInterval(() => {
          // The timer can fire only when the check yields, so the gap between two firings shows
          // how long other work had to wait.
          longest = Math.max(longest, performance.now() - last);
          last = performance.now();
        }, 1);
        await checkAll(long);
        clearInterval(turns);
        stretches.push(longest);
      }
      return median(stretches);
    },
    "ms",
  );

  benchLimit(
    "crash diagnosis of an unchanged board",
    0,
    async () => {
      await diagnoseCrashLeftovers(long);
      let reads = 0;
      const effects = hookedEffects(({ name }) => {
        if (name === "readFile" || name === "open") reads++;
      });
      await diagnoseCrashLeftovers(long, effects);
      return reads;
    },
    "files read",
  );
});
