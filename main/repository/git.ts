import path from "node:path";
import { errorMessageOf } from "../../common/lib/errorMessage.js";
import { errorCodeOf } from "../platform/heldFiles.js";
import { type ProgramResult, type RunOptions, runProgram } from "../platform/processes.js";
import { killProcessTree } from "../platform/processStops.js";

/**
 * How git is started, everywhere: by its full path, since agents write in the folders it runs in, and
 * without the variables that would make it answer for another repository. Each caller brings its own
 * limits and words its own failures.
 */

const KEPT_GIT_SETTINGS_FILES: readonly string[] = [
  "GIT_CONFIG_GLOBAL",
  "GIT_CONFIG_SYSTEM",
  "GIT_CONFIG_NOSYSTEM",
];

/**
 * The environment of a git that answers as the person's own would: it reads the same settings files,
 * and its messages are the English ones that are recognised here.
 */
export function gitRunEnvironment(base: NodeJS.ProcessEnv = process.env): NodeJS.ProcessEnv {
  return cleanGitEnvironment(base, KEPT_GIT_SETTINGS_FILES);
}

/** The environment without git's own variables, except those named, and in untranslated English. */
export function cleanGitEnvironment(
  base: NodeJS.ProcessEnv,
  kept: readonly string[],
): NodeJS.ProcessEnv {
  const entries = Object.entries(base).filter(([written]) => {
    const name = written.toUpperCase();
    if (name === "LANGUAGE" || name === "LC_ALL") return false;
    return !name.startsWith("GIT_") || kept.includes(name);
  });
  return { ...Object.fromEntries(entries), LC_ALL: "C" };
}

export interface GitCallOptions extends Omit<RunOptions, "ownGroup" | "stop"> {
  /** Laid over the environment. */
  variables?: Record<string, string>;
}

/** Runs git to its end. Above a limit it is stopped with everything it started. */
export async function callGit(
  gitArguments: readonly string[],
  options: GitCallOptions = {},
): Promise<ProgramResult> {
  const environment = { ...(options.environment ?? gitRunEnvironment()), ...options.variables };
  return await runProgram("git", gitArguments, {
    ...options,
    environment,
    ownGroup: true,
    // Asked first, git removes its own lock files.
    stop: killProcessTree,
  });
}

// Questions and steps whose every end is an answer

const GIT_TIMEOUT_MS = 15_000;
/** Adding every file of a large folder takes a while. */
const MAKE_REPOSITORY_GIT_TIMEOUT_MS = 120_000;
const GIT_OUTPUT_KEEP_BYTES = 64 * 1024;

/** Runs git in a folder. Rejects, with the system's code, only when git can't be started. */
export type GitRunner = (
  gitArguments: readonly string[],
  folder: string,
  options?: GitRunOptions,
) => Promise<GitRunResult>;

export interface GitRunOptions {
  input?: string | Uint8Array;
  /** Gets the whole standard output, of which nothing is kept then. */
  onStdout?: (chunk: Buffer) => void;
}

export interface GitRunResult {
  /** 1 when git ended by a signal, -1 when the time limit stopped it. */
  code: number;
  stdout: string;
  stderr: string;
  stdoutCut?: true;
  stdoutStreamed?: true;
  inputTaken?: true;
  timedOut?: true;
  /** Always with `timedOut`: something that left git's process group may still run. */
  stopUnconfirmed?: true;
}

export const defaultGitRunner = makeGitRunner(GIT_TIMEOUT_MS);
export const makeRepositoryGitRunner = makeGitRunner(MAKE_REPOSITORY_GIT_TIMEOUT_MS);

export function makeGitRunner(timeLimitMs: number, env?: NodeJS.ProcessEnv): GitRunner {
  return async (gitArguments, folder, { input, onStdout } = {}) => {
    const { end, stdout, stderr } = await callGit(gitArguments, {
      folder,
      environment: gitRunEnvironment(env),
      timeLimitMs,
      input,
      stdout: onStdout ? { stream: onStdout } : { keep: "head", bytes: GIT_OUTPUT_KEEP_BYTES },
      stderr: { keep: "tail", bytes: GIT_OUTPUT_KEEP_BYTES },
    });
    if (end.kind === "not-started") throw end.error;
    return {
      code: end.kind === "exited" ? end.code : end.kind === "time-limit" ? -1 : 1,
      stdout: stdout.text,
      stderr: stderr.cut ? withoutFirstLine(stderr.text) : stderr.text,
      ...(stdout.cut && { stdoutCut: true }),
      ...(onStdout && { stdoutStreamed: true }),
      ...(input !== undefined && { inputTaken: true }),
      ...(end.kind === "time-limit" && { timedOut: true, stopUnconfirmed: true }),
    };
  };
}

/** A tail begins somewhere in a line. */
function withoutFirstLine(text: string): string {
  const end = text.indexOf("\n");
  return end === -1 ? "" : text.slice(end + 1);
}

/** Why git refused, in one line. Git may print any number of warnings before the reason. */
export function gitReason(text: string): string {
  const lines = text
    .split("\n")
    .map((line) => line.trim())
    .filter((line) => line !== "");
  const error = lines.find((line) => /^error:/i.test(line));
  if (error !== undefined) return error.replace(/^error:\s*/i, "");
  const fatal = lines.findLast((line) => /^fatal:/i.test(line));
  if (fatal !== undefined) return fatal.replace(/^fatal:\s*/i, "");
  return lines.find((line) => !/^(?:warning|hint):/i.test(line)) ?? lines[0] ?? "";
}

export type GitStepAnswer = GitStepDone | GitStepFailure;

export interface GitStepDone {
  ok: true;
  stdout: string;
  stdoutCut?: true;
  streamed?: true;
  inputTaken?: true;
}

export interface GitStepFailure {
  ok: false;
  detail: string;
  /** There is no git. */
  missing?: true;
  timedOut?: true;
  stopUnconfirmed?: true;
  /** Git found a lock of its own. */
  busy?: true;
  lockFile?: string;
}

const LOCK_HELD = /\.lock'?:\s*File exists|could not lock config file .+: File exists/i;
const LOCK_HELD_FILE = /Unable to create '([^']+\.lock)':\s*File exists/i;
const CONFIG_LOCK_HELD = /could not lock config file (.+?): File exists/i;

/** One git call whose every end is an answer. Never rejects. */
export async function gitStep(
  runner: GitRunner,
  gitArguments: readonly string[],
  folder: string,
  options?: GitRunOptions,
): Promise<GitStepAnswer> {
  let run: GitRunResult;
  try {
    run = await runner(gitArguments, folder, options);
  } catch (error) {
    return errorCodeOf(error) === "ENOENT"
      ? { ok: false, detail: "git could not be started", missing: true }
      : { ok: false, detail: errorMessageOf(error) };
  }
  if (run.timedOut) return { ok: false, detail: "", timedOut: true, stopUnconfirmed: true };
  if (run.code !== 0) {
    const detail = gitReason(run.stderr) || gitReason(run.stdout) || `git exited ${run.code}`;
    return { ok: false, detail, ...heldLock(run.stderr, folder) };
  }
  return {
    ok: true,
    stdout: run.stdout,
    ...(run.stdoutCut && { stdoutCut: true }),
    ...(run.stdoutStreamed && { streamed: true }),
    ...(run.inputTaken && { inputTaken: true }),
  };
}

function heldLock(stderr: string, folder: string): Pick<GitStepFailure, "busy" | "lockFile"> {
  if (!LOCK_HELD.test(stderr)) return {};
  const named = LOCK_HELD_FILE.exec(stderr)?.[1];
  // Git names the settings file, and takes its lock beside it.
  const settings = CONFIG_LOCK_HELD.exec(stderr)?.[1];
  const lock = named ?? (settings === undefined ? undefined : `${settings}.lock`);
  return { busy: true, ...(lock !== undefined && { lockFile: path.resolve(folder, lock) }) };
}
