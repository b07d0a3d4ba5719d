import { defineConfig } from "vitest/config";

/** `npm run bench`: one measurement after another, so that none slows another down. */
export default defineConfig({
  test: {
    include: ["{common,main,src,e2e}/**/*.bench.ts"],
    globalSetup: "e2e/buildOnce.ts",
    fileParallelism: false,
    reporters: ["./tools/benchTable.ts"],
  },
});
