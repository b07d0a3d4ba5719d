import { createHash } from "node:crypto";
import { once } from "node:events";
import { closeSync, ftruncateSync, mkdirSync, openSync, writeSync } from "node:fs";
import { readFile } from "node:fs/promises";
import path from "node:path";
import { afterAll, bench, describe, vi } from "vitest";
import { eventPathOf } from "../board/headRecords.js";
import { writeLongLog } from "../board/testing/longLog.js";
import { startProgram } from "../platform/processes.js";
import { measureRunLogs } from "./boardBurn.js";
import { startRun } from "./runManager.js";
import { activeRuns } from "./runRecords.js";
import { openRunBoard } from "./testing/runBoard.js";

const once5 = { time: 0, iterations: 5, warmupTime: 0, warmupIterations: 1 };

const small = await openRunBoard();
const flood = "yes 0123456789012345678901234567890123456789 | head -c 200000000";
await small.agent("codex", flood);
const floodRun = await small.dispatch("codex");

const large = await openRunBoard();
await writeLongLog(large.board, 50_000);
await large.agent("kimi", "true");
const shortRun = await large.dispatch("kimi");
const ended = () => vi.waitUntil(() => activeRuns.size === 0, { timeout: 60_000, interval: 2 });

/** A supervised run may take three times as long as the bare pipe. */
describe("200 MB of output", () => {
  bench(
    "from an agent into its log",
    async () => {
      await startRun(floodRun);
      await ended();
    },
    once5,
  );
  bench(
    "program | cat > file",
    async () => {
      const shell = startProgram("sh", [
        "-c",
        `${flood} | cat > ${path.join(small.machine, "file")}`,
      ]);
      await once(shell, "close");
    },
    once5,
  );
});

/** A start may take ten times as long as one pass over the record. */
describe("a board with 50,000 records, read once before", () => {
  bench("start a run", async () => void (await startRun(shortRun)), {
    ...once5,
    // The lane is free again only then.
    setup: (task) => {
      task.opts.beforeEach = async () => void (await ended());
    },
  });
  bench(
    "read and hash its log",
    async () => {
      createHash("sha256")
        .update(await readFile(eventPathOf(large.board)))
        .digest("hex");
    },
    once5,
  );
});

function boardWithLogs(name: string, bytes: number): string {
  const folder = path.join(large.machine, name, ".tavrin", "runs");
  mkdirSync(folder, { recursive: true });
  for (let n = 0; n < 200; n += 1) {
    const log = openSync(path.join(folder, `${n}.log`), "w");
    writeSync(log, "# Ostrand run x\n# agent=codex task=TASK-0001 cwd=/\n");
    ftruncateSync(log, bytes);
    closeSync(log);
  }
  return path.join(large.machine, name);
}

/** Both take the same time: the brake reads a bounded part of each log. */
describe("the start brake on 200 logs", () => {
  for (const [name, megabytes] of [
    ["of 1 MB", 1],
    ["of 10 MB", 10],
  ] as const) {
    const measured = boardWithLogs(name, megabytes * 1_000_000);
    bench(name, () => void measureRunLogs(measured, new Map()), {
      ...once5,
      iterations: 20,
    });
  }
});

afterAll(async () => {
  await large.close();
  await small.close();
});
