/** Lint, types, unit tests and the journeys through the real application, side by side. */
import { spawn } from "node:child_process";
import { PassThrough } from "node:stream";
import { BROWSER, installSystemPackages, TEST_PACKAGES } from "./systemPackages.js";

installSystemPackages([BROWSER, ...TEST_PACKAGES]);

/** Journeys drive real windows: on a machine that others use too, one of them may come too late. */
const patience = process.env.CI ? ["--retry=1"] : [];

const runs = [
  ["biome", "check", "--error-on-warnings", "."],
  ["tsc", "--noEmit"],
  ["vitest", "run", ...patience],
].map((command) => {
  const run = spawn("npx", command, {
    stdio: ["ignore", "pipe", "pipe"],
    shell: process.platform === "win32",
    env: { ...process.env, ...(process.stdout.isTTY && { FORCE_COLOR: "1" }) },
  });
  // Room for what it says before its turn, or it would have to wait.
  const output = new PassThrough({ highWaterMark: 1024 ** 2 });
  for (const stream of [run.stdout, run.stderr]) stream.pipe(output, { end: false });
  run.on("close", () => output.end());
  return { command, run, output };
});

// One after the other, whatever fails: the last lines then always tell how many tests passed.
const failed: string[] = [];
for (const { command, run, output } of runs) {
  console.log(`\n> ${command.join(" ")}`);
  for await (const text of output) process.stdout.write(text);
  if (run.exitCode !== 0) failed.push(command[0] ?? "");
}

if (failed.length > 0) {
  console.log(`\nFailed: ${failed.join(", ")}`);
  process.exit(1);
}
