import { defineConfig } from "vitest/config";

export default defineConfig({
  test: {
    projects: [
      {
        test: {
          name: "units",
          include: ["{common,main,tools}/**/*.test.ts"],
          isolate: false,
          setupFiles: ["tools/freshTestFile.ts"],
          testTimeout: 20_000,
          sequence: { groupOrder: 1 },
        },
      },
      {
        test: {
          name: "page",
          include: ["src/**/*.test.{ts,tsx}"],
          environment: "jsdom",
          testTimeout: 20_000,
          isolate: false,
          setupFiles: ["tools/freshTestFile.ts", "src/testing/freshPage.ts"],
          sequence: { groupOrder: 1 },
        },
      },
      {
        test: {
          name: "journeys",
          include: ["{e2e,companions}/**/*.test.ts"],
          globalSetup: "e2e/buildOnce.ts",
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
