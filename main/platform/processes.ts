import { type ChildProcess, type ChildProcessByStdio, spawn, spawnSync } from "node:child_process";
import { type FileHandle, open } from "node:fs/promises";
import { join } from "node:path";
import { Readable, type Writable } from "node:stream";
import { afterTimeAwake } from "./deadlines.js";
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
 * Starts programs: to get their output (`runProgram`, or the blocking `runProgramSync`), to
 * supervise them (`startProgram`), or to let them run independently (`startDetachedProgram`). No
 * shell is used, and names are resolved with `findProgram`, not by the system. To stop a program,
 * see `processStops.ts`.
 */

interface ProgramOptions {
  /** Default: the folder of this process. */
  folder?: string;
  /** The complete environment. Default: that of this process. */
  environment?: NodeJS.ProcessEnv;
  /** The name that the program sees as its own. Default: the program as given. */
  firstArgument?: string;
  /** On Windows, the arguments are joined with blanks and not quoted. */
  verbatimArguments?: boolean;
  /**
   * On systems other than Windows, the program leads a process group, so that it can be stopped
   * together with its descendants.
   */
  ownGroup?: boolean;
}

interface StartOptions extends ProgramOptions {
  /** Connects the program's input. Otherwise its input is empty. */
  input?: boolean;
}

export type StartedProgram = ChildProcessByStdio<Writable | null, Readable, Readable>;

/**
 * Starts a program and returns it. The event `exit` means that it has ended, `close` that its
 * outputs are closed too. `spawnfile` and `spawnargs` are what the system received. If a program
 * can't be started, this throws, or the result has no `pid` and emits `error`, so always listen for
 * that.
 */
export function startProgram(
  program: string,
  programArguments: readonly string[],
  options: StartOptions = {},
): StartedProgram {
  const file = findProgramToStart(program, options);
  if (file === null) throw new ProgramNotFoundError(program);
  const detached = options.ownGroup === true && process.platform !== "win32";
  const how = { ...spawnOptions(program, options), detached };
  return options.input
    ? spawn(file, [...programArguments], { ...how, stdio: ["pipe", "pipe", "pipe"] })
    : spawn(file, [...programArguments], { ...how, stdio: ["ignore", "pipe", "pipe"] });
}

export interface RunOptions extends ProgramOptions {
  /** Written to the program's input, which is then closed. */
  input?: string | Uint8Array | Readable;
  /** Without the time during which the computer sleeps. */
  timeLimitMs?: number;
  /** Stops the program. */
  signal?: AbortSignal;
  /** Default: up to 8 MiB. */
  stdout?: OutputRule;
  /** Default: up to 8 MiB. */
  stderr?: OutputRule;
  /** Called to stop the program. By default only the program itself is stopped. */
  stop?: (child: ChildProcess) => Promise<void>;
}

export interface ProgramResult {
  end: ProgramEnd;
  stdout: ProgramOutput;
  stderr: ProgramOutput;
}

export type ProgramEnd =
  /** `code` is the system's error code, such as ENOENT, or empty. */
  | { kind: "not-started"; code: string; error: Error }
  | { kind: "exited"; code: number }
  | { kind: "signal"; signal: NodeJS.Signals }
  | { kind: "time-limit" }
  | { kind: "too-long" };

const STOPPED: ProgramEnd = { kind: "signal", signal: "SIGTERM" };

const DEFAULT_OUTPUT: OutputRule = { atMost: 8 * 1024 * 1024 };

/** How long to wait for the outputs to close after the program has ended or was stopped. */
const CLOSE_GRACE_MS = 5000;

/** Runs a program until it ends. Never rejects: the result says how it ended. */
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
  options: RunOptions,
): Promise<ProgramEnd> {
  const { input, timeLimitMs, stop = stopProcessAlone, stdout: rule } = options;
  return new Promise((resolve) => {
    let closed = false;
    let stopping = false;
    let lingering: NodeJS.Timeout | undefined;

    const settle = (how: ProgramEnd) => {
      forgetLimits();
      clearTimeout(lingering);
      // Another process may still have the outputs open, and this one shouldn't wait for it.
      child.stdout.destroy();
      child.stderr.destroy();
      resolve(how);
    };
    const stopWith = async (how: ProgramEnd) => {
      if (stopping) return;
      stopping = true;
      clearTimeout(lingering);
      await stop(child).catch(() => {});
      const deadline = performance.now() + CLOSE_GRACE_MS;
      while (!closed && performance.now() < deadline) await pause(20);
      settle(how);
    };
    const forgetLimits = watchLimits(options, stopWith);

    if (rule && "into" in rule) child.stdout.pipe(rule.into, { end: false });
    else {
      child.stdout.on("data", (chunk: Buffer) => {
        if (!stdout.take(chunk)) void stopWith({ kind: "too-long" });
      });
    }
    child.stderr.on("data", (chunk: Buffer) => {
      if (!stderr.take(chunk)) void stopWith({ kind: "too-long" });
    });
    child.on("exit", (code, signal) => {
      // If a background process keeps the outputs open and there is no time limit, the caller would
      // wait forever.
      if (timeLimitMs !== undefined || stopping) return;
      lingering = setTimeout(() => settle(exitOf(code, signal)), CLOSE_GRACE_MS);
    });
    child.on("close", (code, signal) => {
      closed = true;
      if (!stopping) settle(exitOf(code, signal));
    });
    // Failed signals are also reported here. They are handled where the signal is sent.
    child.on("error", () => {});
    // If the program ends before it has read all input, its exit code explains why.
    child.stdin?.on("error", () => {});
    if (child.stdin && input instanceof Readable) input.pipe(child.stdin);
    else child.stdin?.end(input);
  });
}

/**
 * The same for a program that must go on when this process ends before it. It writes to files in
 * `outputFolder`, since a closed pipe would end it, or what it started.
 */
export async function runLastingProgram(
  program: string,
  programArguments: readonly string[],
  { outputFolder, ...options }: Omit<RunOptions, "input" | "ownGroup"> & { outputFolder: string },
): Promise<ProgramResult> {
  const files: FileHandle[] = [];
  try {
    const openFile = async (name: string) => {
      const file = await open(join(outputFolder, name), "a+");
      files.push(file);
      return file;
    };
    const [stdout, stderr] = [await openFile("stdout"), await openFile("stderr")];
    const file = findProgramToStart(program, options);
    if (file === null) throw new ProgramNotFoundError(program);
    const child = spawn(file, [...programArguments], {
      ...spawnOptions(program, options),
      // Otherwise Windows ends it together with this process.
      detached: true,
      stdio: ["ignore", stdout.fd, stderr.fd],
    });
    const end = await untilExit(child, options);
    return {
      end,
      stdout: await outputIn(stdout, options.stdout),
      stderr: await outputIn(stderr, options.stderr),
    };
  } catch (error) {
    const nothing = programOutput(Buffer.alloc(0), false);
    return { end: notStarted(error), stdout: nothing, stderr: nothing };
  } finally {
    for (const file of files) await file.close();
  }
}

async function outputIn(file: FileHandle, rule = DEFAULT_OUTPUT): Promise<ProgramOutput> {
  const sink = createOutputSink(rule);
  for await (const chunk of file.createReadStream({ start: 0, autoClose: false })) sink.take(chunk);
  return sink.end();
}

function untilExit(child: ChildProcess, options: RunOptions): Promise<ProgramEnd> {
  const { stop = stopProcessAlone } = options;
  return new Promise((resolve) => {
    let stopping = false;
    const stopWith = async (how: ProgramEnd) => {
      if (stopping) return;
      stopping = true;
      await stop(child).catch(() => {});
      resolve(how);
    };
    const forgetLimits = watchLimits(options, stopWith);
    const settle = (how: ProgramEnd) => {
      forgetLimits();
      if (!stopping) resolve(how);
    };
    child.on("error", (error) => {
      if (child.pid === undefined) settle(notStarted(error));
    });
    child.on("exit", (code, by) => settle(exitOf(code, by)));
  });
}

/**
 * Stops the program at its time limit or by its signal. Call the returned function when the program
 * has ended: the signal may come much later, when the program's id belongs to another one.
 */
function watchLimits(
  { timeLimitMs, signal }: RunOptions,
  stopWith: (how: ProgramEnd) => Promise<void>,
): () => void {
  const obeySignal = () => void stopWith(STOPPED);
  if (signal?.aborted) obeySignal();
  signal?.addEventListener("abort", obeySignal);
  const endAtLimit = () => void stopWith({ kind: "time-limit" });
  const cancelLimit = timeLimitMs === undefined ? null : afterTimeAwake(timeLimitMs, endAtLimit);
  return () => {
    signal?.removeEventListener("abort", obeySignal);
    cancelLimit?.();
  };
}

interface SyncRunOptions extends ProgramOptions {
  input?: string | Uint8Array;
  /** Required, because the whole application waits. Only the program itself is stopped. */
  timeLimitMs: number;
}

/**
 * Runs a program while the whole process waits. Use it only where waiting asynchronously is
 * impossible.
 */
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
    maxBuffer: 1024 * 1024,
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
 * Starts a program that continues after this process has ended. On Windows it has no console; see
 * `processInWindow` for one that needs it. Rejects with the system's error when it can't be
 * started; how it ends isn't reported.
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

/** How long a program gets to end after it was asked to. */
export const TERM_GRACE_MS = 2000;

/** Asks this process to end, and kills it if it doesn't. Its descendants aren't affected. */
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

/** A full path is passed to the system, whose error message is the most precise. */
export function findProgramToStart(
  program: string,
  { environment }: ProgramOptions = {},
): string | null {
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
