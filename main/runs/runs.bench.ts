/*
 * Times runs and the measuring of logs against a baseline on the same machine, and returns the
 * ratio of the two medians, which depends less on the machine's speed than a time would. Two
 * boards are opened once and shared: one with a long record, and one whose machine folder also
 * takes the copied output and the logs.
 */
import { createHash } from "node:crypto";
import { once } from "node:events";
import { closeSync, ftruncateSync, mkdirSync, openSync, writeSync } from "node:fs";
import { readFile } from "node:fs/promises";
import path from "node:path";
import { afterAll, vi } from "vitest";
import type { RunStartInput } from "../../common/runs/runs.js";
import { benchLimit, medianMs } from "../../tools/benchLimits.js";
import { startProgram } from "../platform/processes.js";
import { eventPathOf } from "../record/headRecords.js";
import { writeLongLog } from "../record/testing/longLog.js";
import { measureRunLogs } from "./budget/boardUsage.js";
import { startRun } from "./runManager.js";
import { activeRuns } from "./runRecords.js";
import { openRunBoard } from "./testing/runBoard.js";

const small = await openRunBoard();
const large = await openRunBoard();
await writeLongLog(large.board, 50_000);
afterAll(async () => {
  await large.close();
  await small.close();
});

/**
 * Looks every 2 ms, because this wait is part of the measured time.
 */
const ended = () => vi.waitUntil(() => activeRuns.size === 0, { timeout: 60_000, interval: 2 });

async function runToItsEnd(input: RunStartInput): Promise<void> {
  await startRun(input);
  await ended();
}

benchLimit("200 MB of an agent's output against `program | cat > file`", 5, async () => {
  const flood = "yes 0123456789012345678901234567890123456789 | head -c 200000000";
  await small.agent("codex", flood);
  const input = await small.dispatch("codex");
  // The baseline also moves the bytes through a further pipe into a file, as supervision does with
  // the log. 3 s against 1 s would give 3.
  const copy = `${flood} | cat > "${path.join(small.machine, "file")}"`;
  const [supervised = 0, piped = 1] = await medianMs(
    () => runToItsEnd(input),
    () => once(startProgram("sh", ["-c", copy]), "close"),
  );
  return supervised / piped;
});

benchLimit("a run on 50,000 records against reading and hashing them", 10, async () => {
  // The agent does nothing, so what is measured is the work of starting and finishing a run.
  await large.agent("kimi", "true");
  const input = await large.dispatch("kimi");
  const [run = 0, hash = 1] = await medianMs(
    () => runToItsEnd(input),
    async () =>
      createHash("sha256")
        .update(await readFile(eventPathOf(large.board)))
        .digest(),
  );
  return run / hash;
});

benchLimit("the start brake on 200 logs of 10 MB against logs of 1 MB", 3, async () => {
  const [ofOne, ofTen] = [boardWithLogs(1_000_000), boardWithLogs(10_000_000)];
  // Each round gets an empty map, so nothing kept from an earlier round can shorten it.
  const [short = 1, long = 0] = await medianMs(
    async () => measureRunLogs(ofOne, new Map()),
    async () => measureRunLogs(ofTen, new Map()),
  );
  // Near 1 when the size of a log doesn't matter. Reading the logs whole would bring it towards
  // 10.
  return long / short;
});

function boardWithLogs(bytes: number): string {
  const board = path.join(small.machine, `logs-${bytes}`);
  const folder = path.join(board, ".tavrin", "runs");
  mkdirSync(folder, { recursive: true });
  for (let n = 0; n < 200; n += 1) {
    const log = openSync(path.join(folder, `${n}.log`), "w");
    writeSync(log, "# Ostrand run x\n# agent=codex task=TASK-0001 cwd=/\n");
    // Extends the file to its size without writing the bytes, so even 200 logs of 10 MB are made
    // quickly.
    ftruncateSync(log, bytes);
    closeSync(log);
  }
  return board;
}
