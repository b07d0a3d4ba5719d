import { BaseSequencer, type TestSpecification } from "vitest/node";

/** The journeys take longest, so they come first. */
const PROJECTS = ["journeys", "modules", "page"];

/**
 * These files take long for their size. Before the first run, Vitest only knows sizes, and would
 * start them so late that the other workers had to wait for them.
 */
const LONG = [
  "main/agents/agentLaunch.test.ts",
  "main/board/acceptance/copyReview.test.ts",
  "main/board/acceptance/roadCrash.test.ts",
  "main/board/packets/packetFile.test.ts",
  "main/platform/processes.test.ts",
  "main/repository/git/runner.test.ts",
  "main/runs/reclaim.test.ts",
  "main/runs/runLog.test.ts",
  "main/runs/runStops.test.ts",
  "main/verify/laneDiff.test.ts",
  "src/lanes/LaneOperatorControls.test.tsx",
];

export class LongestFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    const place = ({ project, moduleId }: TestSpecification) =>
      PROJECTS.indexOf(project.name) * 2 + (LONG.some((file) => moduleId.endsWith(file)) ? 0 : 1);
    return (await super.sort(files)).sort((one, other) => place(one) - place(other));
  }
}
