import { availableParallelism } from "node:os";
import { defineConfig } from "vitest/config";
import { LongestFirst } from "./tools/testOrder.js";
import { surroundTests } from "./tools/testSurroundings.js";

surroundTests();

/** What journeys and measurements need: the built application, its machines, and small programs. */
export const JOURNEY_SETUP = [
  "e2e/installScreen.ts",
  "e2e/buildOnce.ts",
  "e2e/machineFolder.ts",
  "tools/testPrograms.ts",
];

/**
 * Test files share processes, but each starts with fresh modules. The time limits only matter when
 * a test fails.
 */
const shared = {
  isolate: false,
  setupFiles: ["tools/ownProcessor.ts", "tools/freshTestFile.ts"],
  testTimeout: 120_000,
  expect: { poll: { timeout: 30_000 } },
};

export default defineConfig({
  test: {
    sequence: { sequencer: LongestFirst },
    // Vitest leaves one processor to itself, and with two it would let the other one idle.
    maxWorkers: Math.max(2, availableParallelism() - 1),
    projects: [
      {
        test: {
          ...shared,
          name: "modules",
          include: ["{common,main,tools}/**/*.test.ts"],
          globalSetup: "tools/testPrograms.ts",
        },
      },
      {
        test: {
          ...shared,
          name: "page",
          include: ["src/**/*.test.{ts,tsx}"],
          environment: "jsdom",
          // These tests start no programs, so their worker needn't stay on one processor.
          setupFiles: ["tools/freshTestFile.ts", "src/testing/freshPage.ts"],
        },
      },
      {
        test: {
          ...shared,
          name: "journeys",
          include: ["{e2e,companions}/**/*.test.ts"],
          environment: "./e2e/journeyWorker.ts",
          globalSetup: JOURNEY_SETUP,
          // Each step has its own limit, and a long journey has many of them.
          testTimeout: 1_200_000,
          expect: { poll: { timeout: 60_000 } },
          hookTimeout: 120_000,
        },
      },
    ],
  },
});
