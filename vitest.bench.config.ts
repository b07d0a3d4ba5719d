import { defineConfig } from "vitest/config";
import { JOURNEY_SETUP } from "./vitest.config.js";

/** `npm run bench`: one measurement after another, so that none slows another down. */
export default defineConfig({
  // What is measured is the page as it is built, without the checks of its library.
  oxc: { jsx: { development: false } },
  test: {
    env: { NODE_ENV: "production" },
    include: ["{common,companions,main,src,e2e}/**/*.bench.ts"],
    globalSetup: JOURNEY_SETUP,
    setupFiles: ["src/testing/freshPage.ts"],
    fileParallelism: false,
    hookTimeout: 120_000,
    reporters: ["./tools/benchTable.ts"],
  },
});
