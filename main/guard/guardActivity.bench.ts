/*
 * Measures what the three activity projections cost compared with a fresh walk along the same
 * event chain. The long log is written once to a temporary board, and both sides then work on its
 * 50,000 records.
 */
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterAll } from "vitest";
import { benchLimit, medianMs } from "../../tools/benchLimits.js";
import { openBoardFolder } from "../record/boardPathSafety.js";
import { eventPathOf, walkAnchoredEventChain } from "../record/headRecords.js";
import { sampleEvent, writeLongLog } from "../record/testing/longLog.js";
import { projectAcpActivity } from "./acpActivity.js";
import { projectGuardActivity, projectRunGuards } from "./guardActivity.js";

const board = await mkdtemp(path.join(tmpdir(), "bench-"));
afterAll(() => rm(board, { recursive: true }));
await openBoardFolder(board, { connect: true });
// Of 50,000 records, every tenth is a decision of the guard in one of 50 copies.
await writeLongLog(board, 50_000, (index) =>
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
/**
 * The copies match the folders in the log: the record with index 30 names `/copies/3/src/part-2`,
 * which belongs to `dispatch-3`.
 */
const runs = Array.from({ length: 50 }, (_, index) => ({
  dispatchId: `dispatch-${index}`,
  dispatchPosition: index + 1,
  workspace: `/copies/${index}`,
}));

// The limit is a ratio, so it depends less on the machine's speed than a time would.
benchLimit("the three activity views of 50 runs against checking the chain", 0.2, async () => {
  const walk = () => walkAnchoredEventChain(eventPathOf(board), { fresh: true });
  const { chained } = await walk();
  // If no times came back, the defaults would give 1 / 0, which is Infinity and exceeds the limit.
  const [views = 1, check = 0] = await medianMs(async () => {
    projectGuardActivity(chained, true);
    projectRunGuards(chained, true, runs, "linux");
    projectAcpActivity(chained, true);
  }, walk);
  return views / check;
});
