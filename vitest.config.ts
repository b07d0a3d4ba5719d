import { defineConfig } from "vitest/config";

/**
 * Test files share processes, but each starts with fresh modules. The time limits only matter when
 * a test fails.
 */
const shared = {
  isolate: false,
  setupFiles: ["tools/ownProcessor.ts", "tools/freshTestFile.ts"],
  testTimeout: 60_000,
  expect: { poll: { timeout: 10_000 } },
};

export default defineConfig({
  test: {
    // Projects run in the order of their names. The journeys take longest, so they come first. The
    // tests of pages are the shortest, and keep all workers busy until the end.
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
          setupFiles: [...shared.setupFiles, "src/testing/freshPage.ts"],
        },
      },
      {
        test: {
          ...shared,
          name: "journeys",
          include: ["{e2e,companions}/**/*.test.ts"],
          environment: "./e2e/journeyWorker.ts",
          globalSetup: ["e2e/buildOnce.ts", "e2e/machineFolder.ts", "tools/testPrograms.ts"],
          testTimeout: 300_000,
          hookTimeout: 120_000,
        },
      },
    ],
  },
});
