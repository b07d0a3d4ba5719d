/*
 * Measures how much longer `readDependencyRelease` takes for 200 tasks than for one, over the same
 * record of 50,000 entries. The board and its log are written once, before the measurement, and
 * both variants read them. Comparing the two times leaves the speed of the machine mostly out of
 * the result.
 */
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, describe } from "vitest";
import { benchLimit, medianMs } from "../../tools/benchLimits.js";
import { openBoardFolder } from "../record/boardPathSafety.js";
import { sampleEvent, writeLongLog } from "../record/testing/longLog.js";
import { readDependencyRelease } from "./acceptanceFacts.js";

const board = await mkdtemp(join(tmpdir(), "bench-"));
afterAll(() => rm(board, { recursive: true }));
await openBoardFolder(board, { connect: true });
await writeLongLog(board, 50_000, (index) =>
  index % 25 === 0
    ? { ...sampleEvent(index), type: "operator_acceptance", signed: {}, publicKeyPem: "" }
    : sampleEvent(index),
);

const taskAt = (index: number) => `TASK-${String(index % 2000).padStart(4, "0")}`;
/**
 * Ids wrap at 2,000: index 2,025 gives `TASK-0025` again. Neighbouring tasks share 31 of their 32
 * dependencies.
 */
const tasks = Array.from({ length: 200 }, (_, task) => ({
  taskId: taskAt(task),
  dependsOn: Array.from({ length: 32 }, (_, index) => taskAt((task + index) * 25)),
}));

describe("a record of 50,000 entries", () => {
  benchLimit("release of 200 tasks, against that of one", 3, async () => {
    const [allMs = 0, oneMs = 0] = await medianMs(
      () => readDependencyRelease({ boardFolderPath: board, tasks }),
      () => readDependencyRelease({ boardFolderPath: board, tasks: tasks.slice(0, 1) }),
    );
    return allMs / oneMs;
  });
});
