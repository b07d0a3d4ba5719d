/*
 * Measures what it costs to read a board, mostly as a ratio of two times taken on the same
 * machine, so that the limits depend less on its speed. The first group shares a board with a long
 * log, to which the third bench appends dispatches. Its yardstick, one reading and hashing of that
 * log, takes the file as it stands at that moment. The second group has many packets and no long
 * log, and ends by counting opened files instead of time.
 */
import files, { mkdir, mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { syncBuiltinESMExports } from "node:module";
import { tmpdir } from "node:os";
import path from "node:path";
import { setTimeout } from "node:timers/promises";
import { afterAll, describe } from "vitest";
import { TASK_FILE_RE } from "../../../common/board/packet/packet.js";
import { signalBlock } from "../../../common/board/packet/signalBlock.js";
import { benchLimit, medianMs } from "../../../tools/benchLimits.js";
import { sha256 } from "../../platform/sha256.js";
import { appendBoardEventLine } from "../../record/appendEvent.js";
import { openBoardFolder } from "../../record/boardPathSafety.js";
import { eventPathOf } from "../../record/headRecords.js";
import { writeLongLog } from "../../record/testing/longLog.js";
import { dispatchOf, pinOf } from "../lanes/testing/chain.js";
import { scanQueueFolder } from "../queueScan.js";
import { readEventLinesWithIngestion } from "../returns/ingestion.js";
import { readOpsSnapshot } from "./readOpsSnapshot.js";

const folder = await mkdtemp(path.join(tmpdir(), "bench-"));
afterAll(() => rm(folder, { recursive: true }));

async function makeBoard(records: number): Promise<string> {
  const board = await mkdtemp(path.join(folder, "board-"));
  await openBoardFolder(board, { connect: true });
  if (records > 0) await writeLongLog(board, records);
  return board;
}

describe("reading a board with an unchanged record of 50,000 entries", async () => {
  const [short, long] = [await makeBoard(5000), await makeBoard(50_000)];
  /** Reads the long log and computes its SHA-256, each once. */
  const pass = async () => sha256(await readFile(eventPathOf(long)));

  // Other writers have to wait for this long. Reading the log a second time would make it 2.
  benchLimit("looking for new returns, in passes", 1.9, async () => {
    const look = () => readEventLinesWithIngestion(long, eventPathOf(long));
    // This look isn't timed. The timed ones follow it, so they measure a repeated look.
    await look();
    const [lookMs = 0, passMs = 0] = await medianMs(look, pass);
    // At 30 ms for a look and 20 ms for a pass, this gives 1.5.
    return lookMs / passMs;
  });

  // Each return is put safely on the disk. Reading the log again for each would make it 100.
  benchLimit("taking in 100 returns, in passes", 60, async () => {
    const packet = path.join(long, "queue", "TASK-0007-mend.md");
    await writeFile(packet, "# TASK-0007 - Mend\nState: IN_PROGRESS\n");
    // Counts on across the runs: the first writes texts 1 to 100 and the second 101 to 200, so
    // that none repeats an earlier return.
    let returned = 0;
    const [takeInMs = 0, passMs = 0] = await medianMs(async () => {
      const blocks = Array.from({ length: 100 }, () => {
        returned += 1;
        return signalBlock({ taskId: "TASK-0007", state: "RETURNED", next: `Look at ${returned}` });
      });
      await writeFile(packet, `# TASK-0007 - Mend\nState: IN_PROGRESS\n\n${blocks.join("\n\n")}\n`);
      // On a slow disk, one read may not process all returns.
      while (!(await readEventLinesWithIngestion(long, eventPathOf(long))).report.complete);
    }, pass);
    return takeInMs / passMs;
  });

  // Each of them is looked for in its agent's copy, which here is gone.
  benchLimit("taking in a return of each of 100 dispatched tasks, in passes", 60, async () => {
    const taskIds = Array.from({ length: 100 }, (_, index) => `TASK-${50_000 + index}`);
    const packetOf = (taskId: string) => path.join(long, "queue", `${taskId}-mend.md`);
    // The dispatches go on the record before the timing starts, so their own cost doesn't count.
    for (const taskId of taskIds) {
      const pin = pinOf(path.join(folder, `copies-worktrees/codex-${taskId}`));
      const dispatch = dispatchOf(taskId, "codex", { pin, packetPath: packetOf(taskId) });
      await appendBoardEventLine(long, dispatch);
    }
    let returned = 0;
    const [takeInMs = 0, passMs = 0] = await medianMs(async () => {
      // Rises once a run. The 100 blocks of a run share their text and differ by task, but none
      // repeats what its task said in the run before.
      returned += 1;
      for (const taskId of taskIds) {
        const next = `Look at ${returned}`;
        const block = signalBlock({ taskId, agent: "codex", state: "RETURNED", next });
        await writeFile(packetOf(taskId), `# ${taskId} - Mend\nState: IN_PROGRESS\n\n${block}\n`);
      }
      while (!(await readEventLinesWithIngestion(long, eventPathOf(long))).report.complete);
    }, pass);
    return takeInMs / passMs;
  });

  benchLimit("the whole answer, in passes", 2, async () => {
    await readOpsSnapshot(long);
    const [readMs = 0, passMs = 0] = await medianMs(() => readOpsSnapshot(long), pass);
    return readMs / passMs;
  });

  // With ten times the entries, a cost that grows in step with the record gives about 10 and stays
  // within the limit. One that grows with its square would give about 100.
  benchLimit("the whole answer, against one of 5,000 entries", 20, async () => {
    const [longMs = 0, shortMs = 0] = await medianMs(
      () => readOpsSnapshot(long),
      () => readOpsSnapshot(short),
    );
    return longMs / shortMs;
  });
});

describe("a queue of 2,000 packets", async () => {
  const board = await makeBoard(0);
  const packets = Array.from({ length: 2000 }, (_, index) =>
    path.join(board, "queue", `TASK-${10_000 + index}-mend.md`),
  );
  // About 1,600 characters, the same in every packet. Only the file names differ by task.
  const text = `# TASK-10000 - Mend\n\n${"A sentence about the work.\n".repeat(60)}`;
  // None of these starts is on the record, and no packet tells of one.
  const inbox = path.join(board, "inbox", "codex");
  await mkdir(inbox, { recursive: true });
  for (const [index, packet] of packets.entries()) {
    await writeFile(packet, text);
    const start = `20260301T120000000-TASK-${10_000 + index}-codex-execute.md`;
    await writeFile(path.join(inbox, start), "Mend it.\n");
  }

  benchLimit("its scan, against reading the files one by one", 4, async () => {
    const [scanMs = 0, readMs = 0] = await medianMs(
      () => scanQueueFolder(board, { taskFileRe: TASK_FILE_RE }),
      async () => {
        for (const packet of packets) await readFile(packet, "utf8");
      },
    );
    return scanMs / readMs;
  });

  benchLimit(
    "another look at them unchanged",
    0,
    async () => {
      // Files that were written very recently are always read again.
      await setTimeout(2500);
      // Has to come before the counting starts, so that the counted look is a second one.
      await readOpsSnapshot(board);
      const { open } = files;
      const opened: string[] = [];
      // Modules that import `open` by name see the replacement only after `syncBuiltinESMExports`,
      // which brings the named exports in line with the changed object. The replacement notes the
      // path and passes the call on, so reading works as before.
      files.open = (...given) => {
        opened.push(String(given[0]));
        return open(...given);
      };
      syncBuiltinESMExports();
      await readOpsSnapshot(board);
      // Without another sync after this, named imports would keep the counting function.
      files.open = open;
      syncBuiltinESMExports();
      // Other files, such as the log, don't count. One packet or inbox file opened again gives 1,
      // which is over the limit of 0.
      return opened.filter((file) => file.endsWith(".md")).length;
    },
    "files opened",
  );
});
