import { processOfCommand } from "../platform/commandLaunch.js";
import { type StartedProgram, startProgram } from "../platform/processes.js";
import { START_LABEL } from "../platform/processTable.js";
import { claudeChildEnv, resolveClaudeCmd } from "./claudeProgram.js";
import type { HeadlessCommand } from "./headlessCommand.js";
import type { RecordedLaunch } from "./runTempLifecycle.js";

/** How a child was made: enough to know it again in the process table. */
type CreatedProcess = Pick<StartedProgram, "spawnfile" | "spawnargs">;

/**
 * Starts a run's program in its working folder, with its output in two pipes. It leads a group, and
 * carries the run's id, by which a stop finds all that it started. Throws when there is no
 * such program; one that the system refuses may instead leave a child without a process id that
 * reports the error.
 */
export function spawnAgent(
  command: HeadlessCommand,
  cwd: string,
  runId: string,
): { child: StartedProgram; launch: RecordedLaunch } {
  const isClaude = command.cmd === "claude";
  const { program, args, verbatimArguments } = processOfCommand({
    program: isClaude ? resolveClaudeCmd() : command.cmd,
    args: command.args,
  });
  const child = startWithOutput(program, args, {
    folder: cwd,
    environment: { ...(isClaude ? claudeChildEnv() : process.env), [START_LABEL]: runId },
    verbatimArguments,
    ownGroup: true,
  });
  return { child, launch: recordedLaunch(child, { verbatim: verbatimArguments }) };
}

/** With all file handles in use there are no pipes, and the error would only come later. */
function startWithOutput(...start: Parameters<typeof startProgram>): StartedProgram {
  const child = startProgram(...start);
  if (child.stdout && child.stderr) return child;
  child.on("error", () => {});
  throw new Error("The system has no free file handles for another program.");
}

/** What the system was given, in the very words that its process table shows. */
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

/** The inverse of how Windows programs split their command line. */
export function quoteWindowsCommandArg(arg: string): string {
  if (arg !== "" && !/[ \t"]/.test(arg)) return arg;
  // Backslashes count as themselves, except before a quote.
  const escaped = arg.replace(/(\\*)"/g, '$1$1\\"').replace(/\\+$/, "$&$&");
  return `"${escaped}"`;
}
