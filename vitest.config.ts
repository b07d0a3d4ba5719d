import { defineConfig } from "vitest/config";

/** Units and page share processes, where each file begins anew. Limits count where a test fails. */
const shared = {
  isolate: false,
  testTimeout: 60_000,
  expect: { poll: { timeout: 10_000 } },
};

export default defineConfig({
  test: {
    projects: [
      {
        test: {
          ...shared,
          name: "units",
          include: ["{common,main,tools}/**/*.test.ts"],
          globalSetup: "tools/testPrograms.ts",
          setupFiles: ["tools/freshTestFile.ts"],
          sequence: { groupOrder: 1 },
        },
      },
      {
        test: {
          ...shared,
          name: "page",
          include: ["src/**/*.test.{ts,tsx}"],
          environment: "jsdom",
          setupFiles: ["tools/freshTestFile.ts", "src/testing/freshPage.ts"],
          sequence: { groupOrder: 1 },
        },
      },
      {
        test: {
          name: "journeys",
          include: ["{e2e,companions}/**/*.test.ts"],
          globalSetup: ["e2e/buildOnce.ts", "tools/testPrograms.ts"],
          testTimeout: 120_000,
          hookTimeout: 60_000,
          // Real windows: not beside hundreds of other tests, and not too many at once.
          sequence: { groupOrder: 2 },
          maxWorkers: 4,
        },
      },
    ],
  },
});
