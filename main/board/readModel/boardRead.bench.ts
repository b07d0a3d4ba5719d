import { rmSync } from "node:fs";
import { mkdir, mkdtemp, readFile, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { bench, describe } from "vitest";
import { TASK_FILE_RE } from "../../../common/packet/packet.js";
import { signalBlock } from "../../../common/packet/signalBlock.js";
import { sha256 } from "../../platform/sha256.js";
import { openBoardFolder } from "../boardPathSafety.js";
import { eventPathOf } from "../headRecords.js";
import { scanQueueFolder } from "../queueScan.js";
import { readEventLinesWithIngestion } from "../returns/ingestion.js";
import { writeLongLog } from "../testing/longLog.js";
import { readOpsSnapshot } from "./readOpsSnapshot.js";

// Hooks don't run for benchmarks, so the boards are made first and go with the last of these.
const folder = await mkdtemp(path.join(tmpdir(), "bench-"));
const last = {
  teardown(_task: unknown, mode?: string) {
    if (mode === "run") rmSync(folder, { recursive: true });
  },
};

async function makeBoard(name: string): Promise<string> {
  const board = path.join(folder, name);
  await mkdir(board);
  await openBoardFolder(board, { connect: true });
  return board;
}

const recorded = await makeBoard("recorded");
await writeLongLog(recorded, 50_000);

const queued = await makeBoard("queued");
const names = Array.from({ length: 2000 }, (_, index) => `TASK-${10_000 + index}-mend.md`);
const block = signalBlock({ taskId: "TASK-10000", state: "READY" });
const text = `# TASK-10000 - Mend\n\n${"A sentence about the work.\n".repeat(50)}\n${block}\n`;
for (const name of names) await writeFile(path.join(queued, "queue", name), text);

const rounds = { time: 0, iterations: 10, warmupTime: 0, warmupIterations: 2 };

// The pass holds the lock for at most 1.5 times the reading; the whole answer takes at most twice it.
describe("an unchanged record of 50,000 entries", () => {
  bench(
    "reading and hashing the log once",
    async () => {
      sha256(await readFile(eventPathOf(recorded)));
    },
    rounds,
  );
  bench(
    "the pass for new returns",
    async () => {
      await readEventLinesWithIngestion(recorded, eventPathOf(recorded));
    },
    rounds,
  );
  bench(
    "the snapshot",
    async () => {
      await readOpsSnapshot(recorded);
    },
    rounds,
  );
});

// The scan may take at most twice the reading.
describe("2,000 packets", () => {
  bench(
    "reading them one by one",
    async () => {
      for (const name of names) await readFile(path.join(queued, "queue", name), "utf8");
    },
    rounds,
  );
  bench(
    "the scan",
    async () => {
      await scanQueueFolder(queued, { taskFileRe: TASK_FILE_RE });
    },
    { ...rounds, ...last },
  );
});
