import { createHash } from "node:crypto";
import { relative } from "node:path";
import { BaseSequencer, type TestSpecification } from "vitest/node";

/**
 * These files take long for their size. Before the first run, Vitest only knows sizes, and would
 * start them so late that the other workers had to wait for them.
 */
const LONG = [
  "main/agents/agentLaunch.test.ts",
  "main/board/acceptance/returnedChanges.test.ts",
  "main/board/acceptance/roadCrash.test.ts",
  "main/board/packets/packetFile.test.ts",
  "main/platform/processes.test.ts",
  "main/repository/git/runner.test.ts",
  "main/runs/leftovers/reclaim.test.ts",
  "main/runs/runLog.test.ts",
  "main/runs/runStops.test.ts",
  "main/merging/laneDiff.test.ts",
  "src/laneControls/LaneOperatorControls.test.tsx",
];

/**
 * Like Vitest, runs one project after the other in the order of their names. With
 * `--sequence.shuffle`, the files of each are mixed like their tests, and `--sequence.seed` repeats
 * an order.
 */
export class LongestFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    const { root, sequence } = this.ctx.config;
    const isLong = ({ moduleId }: TestSpecification) =>
      Number(LONG.some((file) => moduleId.endsWith(file)));
    const lot = ({ moduleId }: TestSpecification) =>
      createHash("sha1")
        .update(`${sequence.seed} ${relative(root, moduleId)}`)
        .digest("hex");
    return (await super.sort(files)).sort(
      (one, other) =>
        one.project.name.localeCompare(other.project.name) ||
        (sequence.shuffle ? lot(one).localeCompare(lot(other)) : isLong(other) - isLong(one)),
    );
  }
}
