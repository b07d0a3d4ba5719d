import { type ChildProcess, type ChildProcessByStdio, spawn, spawnSync } from "node:child_process";
import type { Readable, Writable } from "node:stream";
import { findProgram, isFullPath, ProgramNotFoundError } from "./findProgram.js";
import { errorCodeOf, pause } from "./heldFiles.js";
import {
  createOutputSink,
  type OutputRule,
  type OutputSink,
  type ProgramOutput,
  programOutput,
} from "./programOutput.js";

/**
 * How the main process starts programs: one that is asked something (`runProgram`, or blocking
 * `runProgramSync`), one that lives and is watched (`startProgram`), and one that goes its own way
 * (`startDetachedProgram`). None goes through a shell, and a mere name is looked for with
 * `findProgram`, never by the system. Ways to stop a program are in `processStops.ts`.
 */

interface ProgramOptions {
  /** Default: this process's own. */
  folder?: string;
  /** The whole environment. Default: this process's own. */
  environment?: NodeJS.ProcessEnv;
  /** What the program sees as its own name. Default: the program as given. */
  firstArgument?: string;
  /** Windows: the arguments are joined by blanks as they are, without quoting. */
  verbatimArguments?: boolean;
  /**
   * Outside Windows the program leads a process group, so that it can be stopped together with
   * what it started.
   */
  ownGroup?: boolean;
}

interface StartOptions extends ProgramOptions {
  /** Connects the program's input. Without it the program reads end-of-file at once. */
  input?: boolean;
}

export type StartedProgram = ChildProcessByStdio<Writable | null, Readable, Readable>;

/**
 * Starts a program and hands it over: `exit` comes when it has ended, `close` when its outputs have
 * too. `spawnfile` and `spawnargs` are what the system got. A program that can't be started throws,
 * or has no `pid` and emits `error`: always listen for that.
 */
export function startProgram(
  program: string,
  programArguments: readonly string[],
  options: StartOptions = {},
): StartedProgram {
  const file = findProgramToStart(program, options);
  if (file === null) throw new ProgramNotFoundError(program);
  const how = {
    ...spawnOptions(program, options),
    detached: options.ownGroup === true && process.platform !== "win32",
  };
  return options.input
    ? spawn(file, [...programArguments], { ...how, stdio: ["pipe", "pipe", "pipe"] })
    : spawn(file, [...programArguments], { ...how, stdio: ["ignore", "pipe", "pipe"] });
}

export interface RunOptions extends ProgramOptions {
  /** Written to the program's input, which then ends. */
  input?: string | Uint8Array;
  timeLimitMs?: number;
  /** Default: up to 8 MiB. */
  stdout?: OutputRule;
  /** Default: up to 8 MiB. */
  stderr?: OutputRule;
  /** At the time limit or above a bound. Default: the program alone. */
  stop?: (child: ChildProcess) => Promise<void>;
}

export interface ProgramResult {
  end: ProgramEnd;
  stdout: ProgramOutput;
  stderr: ProgramOutput;
}

export type ProgramEnd =
  /** `code` is the system's, such as ENOENT; empty when it gave none. */
  | { kind: "not-started"; code: string; error: Error }
  | { kind: "exited"; code: number }
  | { kind: "signal"; signal: NodeJS.Signals }
  | { kind: "time-limit" }
  | { kind: "too-long" };

const DEFAULT_OUTPUT: OutputRule = { atMost: 8 * 1024 * 1024 };

/** How long the outputs may stay open behind a program that has ended or was stopped. */
const CLOSE_GRACE_MS = 5000;

/** Runs a program to its end. Never rejects: the result says how it ended. */
export async function runProgram(
  program: string,
  programArguments: readonly string[],
  options: RunOptions = {},
): Promise<ProgramResult> {
  const stdout = createOutputSink(options.stdout ?? DEFAULT_OUTPUT);
  const stderr = createOutputSink(options.stderr ?? DEFAULT_OUTPUT);
  let end: ProgramEnd;
  try {
    const input = options.input !== undefined;
    const child = startProgram(program, programArguments, { ...options, input });
    end =
      child.pid === undefined
        ? notStarted(await new Promise((resolve) => child.on("error", resolve)))
        : await untilEnd(child, stdout, stderr, options);
  } catch (error) {
    end = notStarted(error);
  }
  return { end, stdout: stdout.end(), stderr: stderr.end() };
}

function untilEnd(
  child: StartedProgram,
  stdout: OutputSink,
  stderr: OutputSink,
  { input, timeLimitMs, stop = stopProcessAlone }: RunOptions,
): Promise<ProgramEnd> {
  return new Promise((resolve) => {
    let closed = false;
    let stopping = false;
    let timer: NodeJS.Timeout | undefined;

    const settle = (how: ProgramEnd) => {
      clearTimeout(timer);
      // Whoever still holds the outputs must not keep this process waiting for them.
      child.stdout.destroy();
      child.stderr.destroy();
      resolve(how);
    };
    const stopWith = async (how: ProgramEnd) => {
      if (stopping) return;
      stopping = true;
      clearTimeout(timer);
      await stop(child).catch(() => {});
      const deadline = performance.now() + CLOSE_GRACE_MS;
      while (!closed && performance.now() < deadline) await pause(20);
      settle(how);
    };
    if (timeLimitMs !== undefined) {
      timer = setTimeout(() => void stopWith({ kind: "time-limit" }), timeLimitMs);
    }

    child.stdout.on("data", (chunk: Buffer) => {
      if (!stdout.take(chunk)) void stopWith({ kind: "too-long" });
    });
    child.stderr.on("data", (chunk: Buffer) => {
      if (!stderr.take(chunk)) void stopWith({ kind: "too-long" });
    });
    child.on("exit", (code, signal) => {
      // Without a limit, a background process that holds the outputs would hold the caller for ever.
      if (timeLimitMs !== undefined || stopping) return;
      timer = setTimeout(() => settle(exitOf(code, signal)), CLOSE_GRACE_MS);
    });
    child.on("close", (code, signal) => {
      closed = true;
      if (!stopping) settle(exitOf(code, signal));
    });
    // A stop that fails is reported here too; it is dealt with where it is made.
    child.on("error", () => {});
    // A program that ends before it has read everything says why by its exit code.
    child.stdin?.on("error", () => {});
    child.stdin?.end(input);
  });
}

interface SyncRunOptions extends ProgramOptions {
  input?: string | Uint8Array;
  /** Everything waits for the answer, so there is always a limit. The program alone is stopped. */
  timeLimitMs: number;
  /** More output ends the program. Default: 1 MiB for each output. */
  outputAtMost?: number;
}

/** Runs a program while this whole process waits. Only for questions that must be answered in one go. */
export function runProgramSync(
  program: string,
  programArguments: readonly string[],
  options: SyncRunOptions,
): ProgramResult {
  const file = findProgramToStart(program, options);
  if (file === null) {
    const nothing = programOutput(Buffer.alloc(0), false);
    return { end: notStarted(new ProgramNotFoundError(program)), stdout: nothing, stderr: nothing };
  }
  const done = spawnSync(file, [...programArguments], {
    ...spawnOptions(program, options),
    input: options.input ?? "",
    timeout: options.timeLimitMs,
    killSignal: "SIGKILL",
    maxBuffer: options.outputAtMost ?? 1024 * 1024,
  });
  const outputs = {
    stdout: programOutput(done.stdout ?? Buffer.alloc(0), false),
    stderr: programOutput(done.stderr ?? Buffer.alloc(0), false),
  };
  const code = errorCodeOf(done.error);
  if (code === "ETIMEDOUT") return { end: { kind: "time-limit" }, ...outputs };
  if (code === "ENOBUFS") return { end: { kind: "too-long" }, ...outputs };
  if (done.error) return { end: notStarted(done.error), ...outputs };
  return { end: exitOf(done.status, done.signal), ...outputs };
}

/**
 * Starts a program that goes its own way: it outlives this process, on Windows in a console window
 * of its own. Rejects with the system's error when it can't be started; nobody learns how it ends.
 */
export function startDetachedProgram(
  program: string,
  programArguments: readonly string[],
  options: ProgramOptions = {},
): Promise<void> {
  return new Promise((resolve, reject) => {
    const file = findProgramToStart(program, options);
    if (file === null) throw new ProgramNotFoundError(program);
    const child = spawn(file, [...programArguments], {
      ...spawnOptions(program, options),
      detached: true,
      windowsHide: false,
      stdio: "ignore",
    });
    child.on("error", reject);
    child.on("spawn", resolve);
    child.unref();
  });
}

/** How long a program that was asked to end gets. */
export const TERM_GRACE_MS = 2000;

/** Asks the one process, and ends it when it doesn't listen. Its children are left alone. */
async function stopProcessAlone(child: ChildProcess): Promise<void> {
  child.kill("SIGTERM");
  const deadline = performance.now() + TERM_GRACE_MS;
  while (!hasExited(child)) {
    if (performance.now() >= deadline) {
      child.kill("SIGKILL");
      return;
    }
    await pause(20);
  }
}

export function hasExited(child: ChildProcess): boolean {
  return child.exitCode !== null || child.signalCode !== null;
}

/** A full path is left to the system, which says best what is wrong with it. */
function findProgramToStart(program: string, { environment }: ProgramOptions): string | null {
  return isFullPath(program, process.platform) ? program : findProgram(program, { environment });
}

function spawnOptions(program: string, options: ProgramOptions) {
  return {
    cwd: options.folder,
    env: options.environment,
    argv0: options.firstArgument ?? program,
    windowsVerbatimArguments: options.verbatimArguments,
    windowsHide: true,
  };
}

function exitOf(code: number | null, signal: NodeJS.Signals | null): ProgramEnd {
  if (code !== null) return { kind: "exited", code };
  return { kind: "signal", signal: signal ?? "SIGKILL" };
}

function notStarted(error: unknown): ProgramEnd {
  const reason = error instanceof Error ? error : new Error(String(error));
  return { kind: "not-started", code: errorCodeOf(error), error: reason };
}
