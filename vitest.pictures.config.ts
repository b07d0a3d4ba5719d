import { defineConfig } from "vitest/config";

/** `npm run pictures`: plays a board and takes the pictures of the README. */
export default defineConfig({
  test: {
    include: ["e2e/**/*.pictures.ts"],
    globalSetup: ["e2e/installScreen.ts", "e2e/buildOnce.ts", "e2e/machineFolder.ts"],
    testTimeout: 120_000,
  },
});
