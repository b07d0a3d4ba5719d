import { once } from "node:events";
import { startRun } from "../runManager.js";
import { recordLiveRunsAtQuit } from "../runsAtQuit.js";

/**
 * An application of its own, for tests of its end: starts the run that its argument describes,
 * prints the run's record, and quits when its input ends.
 */
const run = await startRun(JSON.parse(process.argv[2] ?? ""));
process.stdout.write(`${JSON.stringify(run)}\n`);
process.stdin.resume();
await once(process.stdin, "end");
process.stdout.write(`${JSON.stringify(await recordLiveRunsAtQuit())}\n`);
process.exit(0);
