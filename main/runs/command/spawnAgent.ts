import { processOfAgent } from "../../agents/agentProcess.js";
import { quoteWindowsCommandArg } from "../../platform/commandLaunch.js";
import { type StartedProgram, startProgram } from "../../platform/processes.js";
import { START_LABEL } from "../../platform/processTable.js";
import type { RecordedLaunch } from "../leftovers/runTempLifecycle.js";
import type { HeadlessCommand } from "./headlessCommand.js";

/** The data by which a process can later be found in the process table. */
type CreatedProcess = Pick<StartedProgram, "spawnfile" | "spawnargs">;

/**
 * Starts a run's program in its working folder and connects its outputs. The program leads a
 * process group and gets the run's id, by which all its descendants can be found. Throws when the
 * program doesn't exist. Other failures may return a process without an id that emits an error.
 */
export function spawnAgent(
  { cmd, args: given }: HeadlessCommand,
  cwd: string,
  runId: string,
  environment: NodeJS.ProcessEnv,
): { child: StartedProgram; launch: RecordedLaunch } {
  const { program, args, verbatimArguments } = processOfAgent({ program: cmd, args: given });
  const child = startWithOutput(program, args, {
    folder: cwd,
    environment: { ...environment, [START_LABEL]: runId },
    verbatimArguments,
    ownGroup: true,
  });
  return { child, launch: recordedLaunch(child, { verbatim: verbatimArguments }) };
}

/**
 * If the system has no free file handles, the outputs are missing, and the error would be reported
 * only later.
 */
function startWithOutput(...start: Parameters<typeof startProgram>): StartedProgram {
  const child = startProgram(...start);
  if (child.stdout && child.stderr) return child;
  child.on("error", () => {});
  throw new Error("The system has no free file handles for another program.");
}

/** The command line exactly as the process table shows it. */
export function recordedLaunch(
  { spawnfile, spawnargs }: CreatedProcess,
  { verbatim = false, platform = process.platform } = {},
): RecordedLaunch {
  const onWindows = platform === "win32" && spawnargs.length > 0;
  return {
    file: spawnfile || spawnargs[0] || "",
    args: spawnargs.slice(1),
    commandLine: onWindows ? windowsCommandLineFor(spawnargs, verbatim) : null,
  };
}

function windowsCommandLineFor(parts: readonly string[], verbatim: boolean): string {
  return (verbatim ? parts : parts.map(quoteWindowsCommandArg)).join(" ");
}
