/** Runs lint, the type check, the unit tests and the journeys through the real application. */
import { spawn } from "node:child_process";
import { join } from "node:path";
import { PassThrough } from "node:stream";
import { setTimeout as delay } from "node:timers/promises";
import { installTestPackages } from "./systemPackages.js";

installTestPackages();

/** On a machine that others use too, a real window or a slow file may come too late for a test. */
const patience = process.env.CI ? ["--retry=1"] : [];

/** How many characters of a failed program's output are repeated at the end. */
const LAST_WORDS = 6000;

/** Starts a program of an installed package. Starting `npx` would take half a second longer. */
function start(program: string, ...args: string[]) {
  const run = spawn(join("node_modules", ".bin", program), args, {
    stdio: ["ignore", "pipe", "pipe"],
    env: { ...process.env, ...(process.stdout.isTTY && { FORCE_COLOR: "1" }) },
  });
  // The buffer is large enough for everything that a program prints before its turn. Otherwise the
  // program would have to wait.
  const output = new PassThrough({ highWaterMark: 1024 ** 2 });
  for (const stream of [run.stdout, run.stderr]) stream.pipe(output, { end: false });
  run.on("close", () => output.end());
  return { command: [program, ...args], run, output };
}

/** What the failed programs said last, by their commands. */
const failed = new Map<string, string>();

/** Prints what a program says until it ends. */
async function finish({ command, run, output }: ReturnType<typeof start>): Promise<void> {
  console.log(`\n> ${command.join(" ")}`);
  let end = "";
  for await (const text of output.setEncoding("utf8")) {
    process.stdout.write(text);
    end = (end + text).slice(-LAST_WORDS);
  }
  if (run.exitCode !== 0) failed.set(command.join(" "), end);
}

const tests = start("vitest", "run", "--project=journeys", "--project=modules", ...patience);
// Meanwhile the tests build the application, which takes twice as long beside the other checks.
await delay(5000);
await finish(start("biome", "check", "--error-on-warnings", "."));
await finish(start("tsc", "--noEmit"));
// Loading what all pages need takes a worker as long as most of their tests, so one has them all.
await finish(start("vitest", "run", "--project=page", "--maxWorkers=1", ...patience));
await finish(tests);

if (failed.size > 0) {
  // Of a long output, often only the end is kept.
  for (const [command, end] of failed) console.log(`\nFailed: ${command}\n${end}`);
  // In a pipe, an immediate exit would cut that off.
  process.exitCode = 1;
}
