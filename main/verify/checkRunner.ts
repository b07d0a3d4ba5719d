/*
 * Runs one check as a child process in the copy and turns the way it ends into a result.
 * `runCheck` hands over to `runToOutcome`, which prepares the environment, lets `startCheck` find
 * and start the program, waits in `untilCheckEnds`, and then looks for signs that the surroundings
 * rather than the work caused the outcome. Those questions are asked in a fixed order, and the
 * first that applies decides. Checks that are running register a stop function in `liveChecks`;
 * quitting sets `checksStopping` and calls them.
 */
import { readdir } from "node:fs/promises";
import path from "node:path";
import { errorMessageOf } from "../../common/lib/errorMessage.js";
import { remedyOf } from "../../common/repository/toldCommand.js";
import type { CheckResult } from "../../common/verify/verification.js";
import { withClosedFolder } from "../platform/closedFolder.js";
import { afterTimeAwake } from "../platform/deadlines.js";
import { pathValue } from "../platform/findProgram.js";
import { errorCodeOf, pause } from "../platform/heldFiles.js";
import { type StartedProgram, startProgram } from "../platform/processes.js";
import { killProcessTreeAtOnce, killRestOfGroup } from "../platform/processStops.js";
import { AgentBridgeError } from "../repository/agentBridgeError.js";
import {
  checkLaunch,
  cmdNotRecognized,
  NOT_RECOGNIZED_CHARS,
  resolveCheckSpawn,
} from "./checkLaunch.js";
import { cmdExtensions, findCheckProgram, relativePathEntry } from "./checkProgram.js";
import {
  cmdWouldRewriteProblem,
  importNote,
  importProblem,
  lookupProblem,
  missingPackagesHint,
  missingSettingsHint,
  missingToolProblem,
  noTestsNote,
  noTestsProblem,
  notRecognizedProblem,
  outdatedNote,
  relativePathProblem,
  startProblem,
  stoppedProblem,
  timeLimitHint,
} from "./checkTexts.js";
import { missingSettingsOf } from "./missing/missingSettings.js";
import {
  type EndedCheck,
  foundNoTests,
  installToTry,
  missingToolOf,
  PASSED_WITHOUT_TESTS,
} from "./missing/missingTools.js";
import { outdatedPackagesOf } from "./missing/packageInstall.js";
import { prepareEnvironment } from "./surroundings/copyEnvironment.js";
import { isPlainPath, type PythonNotes, readPythonNotes } from "./surroundings/pythonNotes.js";
import { pythonPathOf } from "./surroundings/pythonSources.js";
import { MAX_TIMEOUT_MS, type VerifyCheck } from "./verifyConfig.js";

/** The application quit during a verification. Nothing is recorded for it. */
export class ChecksStoppedError extends AgentBridgeError {
  override readonly name = "ChecksStoppedError";

  constructor() {
    super("Ostrand is closing, so the checks were stopped before they finished.");
  }
}

/**
 * Counted for each of the two outputs separately: 5 MB on both don't stop a check.
 */
const OUTPUT_CAP_BYTES = 8 * 1024 * 1024;
/**
 * Applied to each output as it arrives and again to the two joined.
 */
export const OUTPUT_TAIL_CHARS = 2000;
/** How long to wait after a stop for the processes to end, and then for the output to close. */
const CLOSE_GRACE_MS = 5000;
/** How long what a check has left in the background may still write. */
const BACKGROUND_GRACE_MS = 1000;
const APP_STOP_WAIT_MS = 5000;

/**
 * Nothing here sets it back to false, so once the application is quitting no check can start in
 * this process.
 */
let checksStopping = false;
/**
 * Holds the stop function of a check from its start until its end is settled.
 */
const liveChecks = new Set<() => Promise<void>>();

/** Throws once the application is quitting. */
export function throwIfChecksStopped(): void {
  if (checksStopping) throw new ChecksStoppedError();
}

/** Stops every running check and prevents new ones. Waits 5 seconds at most and never rejects. */
export async function stopRunningChecks(): Promise<void> {
  // Must come before the running checks are collected: a check that is still preparing its
  // environment isn't among them and finds this flag instead.
  checksStopping = true;
  const stops = Promise.allSettled([...liveChecks].map((stop) => stop()));
  await Promise.race([stops, pause(APP_STOP_WAIT_MS)]);
}

/**
 * Runs one check in a folder. Every outcome is a result; it throws only when the application quits.
 */
export async function runCheck(workspace: string, check: VerifyCheck): Promise<CheckResult> {
  throwIfChecksStopped();
  const begun = performance.now();
  const outcome = await withClosedFolder((notes) => runToOutcome(workspace, check, notes));
  // Durations are rounded to hundredths of a second: 1234 ms become 123 and then 1.23. Optional
  // fields are left out altogether when they have no value.
  return {
    name: check.name,
    command: check.command,
    durationS: Math.round((performance.now() - begun) / 10) / 100,
    exitCode: outcome.exitCode ?? null,
    passed: outcome.kind === "pass",
    outputTail: outcome.outputTail,
    timedOut: outcome.kind === "timeout",
    kind: outcome.kind,
    ...(outcome.stopUnconfirmed && { stopUnconfirmed: true }),
    ...(outcome.inputNotes && { inputNotes: outcome.inputNotes }),
    ...(outcome.hint && { hint: outcome.hint }),
    ...(outcome.remedy && { remedy: outcome.remedy }),
  };
}

type Outcome = Pick<CheckResult, "kind" | "outputTail" | Additions> & {
  exitCode?: number | null;
};
type Additions = "stopUnconfirmed" | "inputNotes" | "hint" | "remedy";

/**
 * The order of the questions matters. Evidence that the program or its imports came from the wrong
 * place is examined before the exit code, so it can overrule even a pass. Missing tools are
 * considered only for a failure, and hints only when nothing excuses it.
 */
async function runToOutcome(
  workspace: string,
  check: VerifyCheck,
  notes: string,
): Promise<Outcome> {
  const { command, name } = check;
  const environment = await prepareEnvironment(workspace, { env: check.env, notes });
  // The application may have begun to quit during the wait above. From here until the check is in
  // `liveChecks` nothing is awaited, so a quit either is seen here or finds the check there.
  throwIfChecksStopped();
  const started = startCheck(workspace, check, environment);
  if (typeof started === "string") {
    // Its program can belong to the project's packages.
    const output = `${command[0]}: not found`;
    // Imitates what a shell prints for an unknown program, so that `missingToolOf` can judge a
    // check that never started.
    const unfound = { folder: workspace, command, exitCode: null, output, pythons: [] };
    return (await toolOutcome(name, unfound, started)) ?? { kind: "infra", outputTail: started };
  }

  const end = await untilCheckEnds(started, check.timeoutMs);
  if (end.kind === "not-started") {
    return { kind: "infra", outputTail: startProblem(name, command, end.code) };
  }
  if (end.kind === "stopped") {
    // Throwing keeps a check that was cut short by the quit from being reported as failed.
    if (end.reason === "quit") throw new ChecksStoppedError();
    const outputTail = stoppedProblem(end.reason, end.output);
    if (end.reason === "cap") return { kind: "fail", outputTail, stopUnconfirmed: true };
    const hint = timeLimitHint(check, MAX_TIMEOUT_MS);
    return { kind: "timeout", outputTail, stopUnconfirmed: true, hint };
  }
  const { exitCode, output } = end;
  // Only a short output is searched for the message of cmd.exe, so a long test log that quotes
  // such words isn't mistaken for it.
  if (exitCode !== 0 && end.written < NOT_RECOGNIZED_CHARS && resolveCheckSpawn(command)) {
    const missing = cmdNotRecognized(output, command[0]);
    if (missing) {
      const file = await toolInRunCopy(workspace, missing.tool, environment);
      const outputTail = notRecognizedProblem(name, command[0], missing, file, output);
      return { kind: "infra", exitCode, outputTail };
    }
  }
  const python = await readPythonNotes(notes, workspace);
  // Comes before the exit code is looked at: when other code was imported instead, a pass says as
  // little as a failure.
  if (python.instead !== null) {
    return { kind: "infra", exitCode, outputTail: importProblem(name, python.instead) };
  }
  // The second argument says whether the kept output is all there was. With 3888 characters
  // written and 2000 kept it is false, and an earlier failure may have been cut off.
  if (foundNoTests({ exitCode, output }, end.written === output.length)) {
    return { kind: "infra", exitCode, outputTail: noTestsProblem(name, output) };
  }
  if (exitCode === 0) {
    const inputNotes = await notesOnImports(name, workspace, python);
    if (PASSED_WITHOUT_TESTS.test(output)) inputNotes.push(noTestsNote(name));
    return {
      kind: "pass",
      exitCode,
      outputTail: output,
      ...(inputNotes.length > 0 && { inputNotes }),
    };
  }
  const { pythons } = python;
  const ended = { folder: workspace, command, exitCode, output, pythons };
  const lacking = await toolOutcome(name, ended, output);
  if (lacking) return lacking;
  // The check still counts as failed here; the packages only supply a hint and a command. Outdated
  // versions are looked up only if no installation is suggested.
  const packages = (await installToTry(ended)) ?? (await outdatedPackagesOf(workspace));
  if (packages) {
    const hint = missingPackagesHint(packages);
    return { kind: "fail", exitCode, outputTail: output, hint, remedy: remedyOf(packages) };
  }
  const settings = await missingSettingsOf({ folder: workspace, environment, output });
  const hint = settings ? missingSettingsHint(settings) : undefined;
  const remedy = settings?.command ?? undefined;
  return { kind: "fail", exitCode, outputTail: output, hint, remedy };
}

/** Null when nothing shows that something was missing. */
async function toolOutcome(name: string, ended: EndedCheck, said: string): Promise<Outcome | null> {
  // Shared by checks that couldn't start and checks that failed, which is why the text to show,
  // `said`, is passed separately from the output that is judged.
  const missing = await missingToolOf(ended);
  if (!missing) return null;
  const outputTail = missingToolProblem(name, missing, said);
  const remedy = remedyOf(missing.install);
  return { kind: "infra", exitCode: ended.exitCode, outputTail, remedy };
}

async function notesOnImports(
  check: string,
  workspace: string,
  { besides, outdated }: PythonNotes,
): Promise<string[]> {
  const notes = besides.length > 0 ? [importNote(check, besides)] : [];
  if (outdated === null) return notes;
  // The folders are relative, so a slash is put before each for the test. Those with unusual
  // characters are dropped, as the result becomes part of the advice. With `src` and `lib` the
  // value is `src:lib` on Linux, and `.` if none is left.
  const folders = (await pythonPathOf(workspace)).filter((folder) => isPlainPath(`/${folder}`));
  const pythonPath = folders.join(path.delimiter) || ".";
  return [...notes, outdatedNote(check, outdated, pythonPath)];
}

/** The started program, or a sentence that says why it couldn't be started. */
function startCheck(
  workspace: string,
  { name, command }: VerifyCheck,
  environment: NodeJS.ProcessEnv,
): StartedProgram | string {
  // A program found in the copy is reported first, since that message can name the file. A
  // relative entry in PATH then refuses the check even if its program was found elsewhere, and
  // only after that is a failed lookup reported.
  const [program] = command;
  const shell = resolveCheckSpawn(command);
  const lookup = findCheckProgram(program, workspace, { env: environment, shell });
  if (lookup.kind === "in-run-copy") return lookupProblem(name, program, lookup, process.platform);
  const relative = relativePathEntry(pathValue(environment));
  if (relative !== null) return relativePathProblem(name, relative);
  if (lookup.kind !== "found") return lookupProblem(name, program, lookup, process.platform);
  const launch = checkLaunch(command, lookup.path);
  if ("refused" in launch) return cmdWouldRewriteProblem(name, program, lookup.path);
  // Catches a start that fails at once. One that fails later arrives as an `error` event in
  // `untilCheckEnds`.
  try {
    return startProgram(launch.file, launch.args, {
      folder: workspace,
      environment,
      firstArgument: launch.argv0,
      verbatimArguments: launch.verbatim,
      ownGroup: true,
    });
  } catch (error) {
    return startProblem(name, command, codeOrMessage(error));
  }
}

type StopReason = "timeout" | "cap" | "quit";

type CheckEnd =
  | { kind: "not-started"; code: string }
  | { kind: "stopped"; reason: StopReason; output: string }
  /** `written` counts the characters of both outputs, including those that weren't kept. */
  | { kind: "ended"; exitCode: number | null; output: string; written: number };

/**
 * Settles in one of three ways: the process never started, it was stopped, or its outputs closed
 * after its end. Several events can follow one another, but only the first result counts, as a
 * promise resolves once.
 */
function untilCheckEnds(child: StartedProgram, timeoutMs: number): Promise<CheckEnd> {
  return new Promise((resolve) => {
    const outputs = [child.stdout, child.stderr].map((stream) => {
      const output = { tail: "", bytes: 0, characters: 0 };
      // Decoding in the stream keeps a character whole when its bytes arrive in two pieces. The
      // counters go on after the tail has been cut.
      stream?.setEncoding("utf8").on("data", (text: string) => {
        output.tail = lastOf(output.tail + text, OUTPUT_TAIL_CHARS);
        output.characters += text.length;
        output.bytes += Buffer.byteLength(text);
        if (output.bytes > OUTPUT_CAP_BYTES) void stop("cap");
      });
      return output;
    });
    // The errors come last and so survive longest: of 1500 characters of output and 1000 of
    // errors, the last 1000 of the output and all errors are kept.
    const outputSoFar = () => lastOf(outputs.map(({ tail }) => tail).join(""), OUTPUT_TAIL_CHARS);

    let closed = false;
    let stopped: Promise<void> | undefined;
    const settle = (end: CheckEnd) => {
      cancelLimit();
      liveChecks.delete(stopForQuit);
      resolve(end);
    };
    const stopNow = async (reason: StopReason) => {
      cancelLimit();
      // The outputs are read for a while after the kill, so text already written still gets into
      // the tail. A process that escaped could hold them open, hence the deadline and the
      // `destroy` calls.
      await killProcessTreeAtOnce(child, CLOSE_GRACE_MS);
      const deadline = performance.now() + CLOSE_GRACE_MS;
      while (!closed && performance.now() < deadline) await pause(20);
      child.stdout.destroy();
      child.stderr.destroy();
      settle({ kind: "stopped", reason, output: outputSoFar() });
    };
    // The first reason counts. Later calls wait for the same stop.
    const stop = (reason: StopReason) => {
      stopped ??= stopNow(reason);
      return stopped;
    };
    const stopForQuit = () => stop("quit");
    const cancelLimit = afterTimeAwake(timeoutMs, () => void stop("timeout"));
    // Without a process id nothing was started, and there is nothing to stop.
    if (child.pid !== undefined) liveChecks.add(stopForQuit);

    child.on("error", (error) => {
      // An error of a process that did start, such as a failed kill, doesn't end the check; its
      // `close` event will.
      if (child.pid === undefined) settle({ kind: "not-started", code: codeOrMessage(error) });
    });
    child.on("exit", async () => {
      // The time limit is for the check itself, not for what it left behind.
      cancelLimit();
      await pause(BACKGROUND_GRACE_MS);
      // If the outputs closed during the pause, the `close` handler has already done the work.
      // Otherwise the group is killed, and after another second the outputs are destroyed, which
      // lets `close` come even if a process outside the group still holds them.
      if (closed || child.pid === undefined) return;
      // A server in the background keeps the outputs open, even a database that has left the group.
      killRestOfGroup(child.pid);
      await pause(BACKGROUND_GRACE_MS);
      child.stdout.destroy();
      child.stderr.destroy();
    });
    child.on("close", (exitCode) => {
      closed = true;
      // While a stop is under way, `stopNow` gives the result, so a check that was killed isn't
      // reported as one that ended by itself.
      if (stopped || child.pid === undefined) return;
      // A process that redirected its outputs doesn't delay `close` and may still be running in
      // the group.
      killRestOfGroup(child.pid);
      const written = outputs.reduce((sum, { characters }) => sum + characters, 0);
      settle({ kind: "ended", exitCode, output: outputSoFar(), written });
    });
  });
}

/** The file at the top of the copy that cmd.exe would have run for a bare name. */
async function toolInRunCopy(
  workspace: string,
  tool: string,
  environment: NodeJS.ProcessEnv,
): Promise<string | null> {
  // Only a bare file name can match an entry at the top of the copy; a path or a character that
  // Windows forbids in names can't.
  if (!/^[^\\/:"*?<>|]+$/.test(tool)) return null;
  // A folder that can't be read counts as empty, so the message simply names no file.
  const entries = await readdir(workspace, { withFileTypes: true }).catch(() => []);
  const files = entries.filter((entry) => entry.isFile()).map((entry) => entry.name);
  // The name as written goes first, then each extension in the order of cmd.exe. For `npm` with
  // `.com` and `.exe` that is `npm`, `npm.com`, `npm.exe`. Case is ignored as on Windows, and the
  // spelling on disk is returned.
  for (const name of [tool, ...cmdExtensions(environment).map((extension) => tool + extension)]) {
    const file = files.find((other) => other.toLowerCase() === name.toLowerCase());
    if (file !== undefined) return file;
  }
  return null;
}

function lastOf(text: string, length: number): string {
  return text.length > length ? text.slice(text.length - length) : text;
}

function codeOrMessage(error: unknown): string {
  // An empty code also falls back to the message, which `??` wouldn't do.
  return errorCodeOf(error) || errorMessageOf(error);
}
