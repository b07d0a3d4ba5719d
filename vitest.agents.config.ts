import { defineConfig } from "vitest/config";

/** `npm run agents`: a task's whole road with the current agent programs, one after another. */
export default defineConfig({
  test: {
    include: ["e2e/**/*.trial.ts"],
    globalSetup: [
      "e2e/installScreen.ts",
      "e2e/installAgents.ts",
      "e2e/buildOnce.ts",
      "e2e/machineFolder.ts",
    ],
    testTimeout: 120_000,
    hookTimeout: 120_000,
    reporters: ["verbose"],
  },
});
