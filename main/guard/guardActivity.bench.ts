import { rmSync } from "node:fs";
import { mkdtemp } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { bench, describe } from "vitest";
import { openBoardFolder } from "../board/boardPathSafety.js";
import { eventPathOf, walkAnchoredEventChain } from "../board/headRecords.js";
import { sampleEvent, writeLongLog } from "../board/testing/longLog.js";
import { projectAcpActivity } from "./acpActivity.js";
import { projectGuardActivity, projectRunGuards } from "./guardActivity.js";

const RECORDS = 50_000;

const board = await mkdtemp(path.join(tmpdir(), "bench-"));
await openBoardFolder(board, { connect: true });
// Every tenth record is a decision of the guard, asked in one of 50 copies.
await writeLongLog(board, RECORDS, (index) =>
  index % 10 > 0
    ? sampleEvent(index)
    : {
        ...sampleEvent(index),
        type: "guard",
        decision: index % 20 ? "deny" : "ask",
        rule: "git.clean",
        title: "git clean -f",
        cwd: `/copies/${(index / 10) % 50}/src/part-${index % 7}`,
      },
);
const runs = Array.from({ length: 50 }, (_, index) => ({
  dispatchId: `dispatch-${index}`,
  dispatchPosition: index + 1,
  workspace: `/copies/${index}`,
}));
const { chained } = await walkAnchoredEventChain(eventPathOf(board));

const rounds = { time: 0, iterations: 10, warmupTime: 0, warmupIterations: 2 };

// The three views together may take at most a fifth of the walk.
describe("50,000 records with 5,000 decisions of the guard and 50 runs", () => {
  bench(
    "checking the chain",
    async () => {
      await walkAnchoredEventChain(eventPathOf(board), { fresh: true });
    },
    rounds,
  );
  bench(
    "the three activity views",
    () => {
      projectGuardActivity(chained, true);
      projectRunGuards(chained, true, runs, "linux");
      projectAcpActivity(chained, true);
    },
    {
      ...rounds,
      teardown(_task, mode) {
        if (mode === "run") rmSync(board, { recursive: true });
      },
    },
  );
});
