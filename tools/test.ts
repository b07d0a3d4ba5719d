/** Lint, types, unit tests and the journeys through the real application, in this order. */
import { spawnSync } from "node:child_process";
import { BROWSER, installSystemPackages, TEST_PACKAGES } from "./systemPackages.js";

installSystemPackages([BROWSER, ...TEST_PACKAGES]);

/** Journeys drive real windows: on a machine that others use too, one of them may come too late. */
const patience = process.env.CI ? ["--retry=1"] : [];

// All of them run, whatever fails: the last lines then always tell how many tests passed.
const failed = [
  ["biome", "check", "--error-on-warnings", "."],
  ["tsc", "--noEmit"],
  ["vitest", "run", ...patience],
].filter((command) => {
  console.log(`\n> ${command.join(" ")}`);
  return (
    spawnSync("npx", command, { stdio: "inherit", shell: process.platform === "win32" }).status !==
    0
  );
});

if (failed.length > 0) {
  console.log(`\nFailed: ${failed.map(([program]) => program).join(", ")}`);
  process.exit(1);
}
