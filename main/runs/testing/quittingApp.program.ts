import { once } from "node:events";
import { startRun } from "../runManager.js";
import { recordLiveRunsAtQuit } from "../runsAtQuit.js";

/**
 * A separate application for tests of quitting. It starts the run in its argument, prints the run's
 * record, and quits when its input is closed.
 */
const run = await startRun(JSON.parse(process.argv[2] ?? ""));
process.stdout.write(`${JSON.stringify(run)}\n`);
process.stdin.resume();
await once(process.stdin, "end");
process.stdout.write(`${JSON.stringify(await recordLiveRunsAtQuit())}\n`);
process.exit(0);
