import { devNull } from "node:os";
import type { Readable, Writable } from "node:stream";
import { IN_ENGLISH } from "../../platform/inEnglish.js";
import {
  type ProgramResult,
  type RunOptions,
  runLastingProgram,
  runProgram,
} from "../../platform/processes.js";
import { killProcessTree } from "../../platform/processStops.js";
import type { OutputRule } from "../../platform/programOutput.js";
import { judgeFolder } from "../knownRepositories.js";
import { answerOf, type GitAnswer, orNull, required } from "./answers.js";

/**
 * Runs git. It is always started by its full path, because agents write in the folders where it
 * runs, and without environment variables that would point it to another repository. Questions that
 * several modules ask have their own files in this folder.
 */

const MIB = 1024 * 1024;
const GIT_MAX_BUFFER = 4 * MIB;
/** For lists of all untracked files: enough for about a million names. */
export const OBSERVE_MAX_BUFFER = 64 * MIB;
const GIT_OUTPUT_KEEP_BYTES = 64 * 1024;

export interface GitOptions {
  /** Default: two minutes, or an hour for a merge or a new work tree. */
  timeLimitMs?: number;
  /** Stops git and its hooks. */
  signal?: AbortSignal;
  /**
   * The command fails if either stream gets longer, because an incomplete list must not be used.
   */
  atMost?: number;
  /**
   * Accepts any amount of output instead, and keeps only the first 64 KiB and the end of the error
   * output.
   */
  keepPart?: boolean;
  /**
   * Git and its hooks may outlive this process, and print into this folder. Only the end of that is
   * kept.
   */
  outputFolder?: string;
  /** The arguments that error messages name. Default: all. */
  called?: readonly string[];
  /** Receives the standard output, which isn't kept then. */
  onStdout?: (chunk: Buffer) => void;
  /** The same for a stream, which the caller ends. Git waits while it is full. */
  stdoutInto?: Writable;
  /** Written to git's standard input. */
  input?: string | Uint8Array | Readable;
  /**
   * With `latin1`, each character of the input and the output stands for one byte. File names that
   * aren't UTF-8 can then go back to git unchanged.
   */
  encoding?: "utf8" | "latin1";
  /** Git settings for this command. They override those of every file. */
  settings?: Record<string, string>;
  /** Added to git's environment. */
  variables?: Record<string, string>;
  /**
   * Use only the commits themselves for the history. Agents can change the files for grafts and the
   * cached commit graph.
   */
  realHistory?: boolean;
  /** Ignore settings files that environment variables name. */
  standardSettingsFiles?: boolean;
  /**
   * The repository's own settings may come from anybody, and name the programs with which git fetches
   * what it lacks and watches for changes. So it does neither. This is the default where a repository
   * isn't known as the operator's.
   */
  isForeign?: boolean;
  /** Git's own variables are removed from it. Default: the environment of this process. */
  environment?: NodeJS.ProcessEnv;
}

/** Runs git in a folder. Never rejects: errors are part of the answer. */
export async function askGit(
  folder: string,
  gitArguments: readonly string[],
  options: GitOptions = {},
): Promise<GitAnswer> {
  const { atMost = GIT_MAX_BUFFER, called = gitArguments, encoding = "utf8" } = options;
  const judged = await judgeFolder(folder);
  if (judged !== "own" && judged !== "foreign") return judged;
  const isForeign = options.isForeign || judged === "foreign";
  const result = await startGit(folder, gitArguments, { ...options, isForeign, atMost });
  return answerOf(result, { folder, command: `git ${called.join(" ")}`, atMost, encoding });
}

/** Git's standard output. Throws git's error message. */
export async function runGit(
  folder: string,
  gitArguments: readonly string[],
  options?: GitOptions,
): Promise<string> {
  return required(await askGit(folder, gitArguments, options));
}

/** Git's standard output, or null on any error. */
export async function tryGit(
  folder: string,
  gitArguments: readonly string[],
  options?: GitOptions,
): Promise<string | null> {
  return orNull(await askGit(folder, gitArguments, options));
}

/**
 * Options for commands that only look. They override settings of the repository that an agent could
 * use to hide changes.
 */
const OBSERVING = [
  ...["-c", "core.fsmonitor=false"],
  ...["-c", "core.trustctime=true"],
  ...["-c", "core.checkStat=default"],
];

/**
 * Such a command must not take the index lock to save what it learned, or an agent's own git
 * commands would fail.
 */
const WITHOUT_LOCK = { GIT_OPTIONAL_LOCKS: "0" };

/** Git fails when an agent shortens a file while git reads it, so the command is repeated. */
const OBSERVING_TRIES = 5;

function foundFileCutShort({ end, stderr }: ProgramResult): boolean {
  if (end.kind === "signal") return end.signal === "SIGBUS";
  return end.kind === "exited" && end.code !== 0 && /^error: short read /m.test(stderr.text);
}

/**
 * Git waits forever if a named pipe has taken the place of one of its files, possibly while the
 * board is locked. Checking out, merging or packing large files can take long legitimately.
 */
const QUESTION_LIMIT_MS = 2 * 60_000;
const WORK_LIMIT_MS = 60 * 60_000;

const WORKING: ReadonlySet<string> = new Set([
  ...["merge", "pack-objects", "index-pack", "gc"],
  // These wait for the operator's own programs, such as the one that asks for his key.
  ...["hook", "commit-tree"],
]);

function limitOf([command, verb]: readonly string[]): number {
  const works = WORKING.has(command ?? "") || (command === "worktree" && verb !== "list");
  return works ? WORK_LIMIT_MS : QUESTION_LIMIT_MS;
}

async function startGit(
  folder: string,
  gitArguments: readonly string[],
  options: GitOptions & { atMost: number },
): Promise<ProgramResult> {
  const { atMost, keepPart, outputFolder, input, encoding } = options;
  const observes = gitArguments[0] === "status" || gitArguments[0] === "diff";
  const call = [...(observes ? OBSERVING : []), "-C", folder, ...gitArguments];
  const kept = keepPart || outputFolder ? { bytes: GIT_OUTPUT_KEEP_BYTES } : null;
  for (let tries = observes ? OBSERVING_TRIES : 1; ; tries -= 1) {
    const run: RunOptions = {
      environment: { ...(observes && WITHOUT_LOCK), ...environmentOf(options, gitArguments) },
      timeLimitMs: options.timeLimitMs ?? limitOf(gitArguments),
      signal: options.signal,
      input: typeof input === "string" ? Buffer.from(input, encoding) : input,
      stdout:
        stdoutRule(options) ??
        (kept ? { keep: outputFolder ? "tail" : "head", ...kept } : { atMost }),
      stderr: kept ? { keep: "tail", ...kept } : { atMost },
      ownGroup: true,
      // When git is asked to stop first, it removes its own lock files.
      stop: killProcessTree,
    };
    const result = outputFolder
      ? await runLastingProgram("git", call, { ...run, outputFolder })
      : await runProgram("git", call, run);
    if (tries === 1 || !foundFileCutShort(result)) return result;
  }
}

function stdoutRule({ onStdout, stdoutInto }: GitOptions): OutputRule | undefined {
  if (stdoutInto) return { into: stdoutInto };
  return onStdout && { stream: onStdout };
}

// The environment

const KEPT_GIT_SETTINGS_FILES: readonly string[] = [
  "GIT_CONFIG_GLOBAL",
  "GIT_CONFIG_SYSTEM",
  "GIT_CONFIG_NOSYSTEM",
];

/**
 * Without the second setting, advice about the graft file would hide git's actual error message.
 */
const REAL_HISTORY = { "core.commitGraph": "false", "advice.graftFileDeprecated": "false" };

/**
 * Git would tidy up after some commands, possibly while an agent is at work. See `tidying.ts`.
 */
const UNTIDIED = { "gc.auto": "0", "maintenance.auto": "false" };

/**
 * These commands start programs that work with the operator's texts: hooks, filters, merge drivers and
 * the one that signs. So they get his own locale, as in his terminal. Whoever asks git something new
 * adds its command if it can start one.
 */
const STARTING_PROGRAMS: ReadonlySet<string> = new Set([
  ...["hook", "commit", "commit-tree", "verify-commit", "merge", "merge-tree", "worktree", "gc"],
  ...["status", "diff", "read-tree", "update-index", "checkout-index", "hash-object", "cat-file"],
  ...["rm", "branch", "symbolic-ref", "update-ref"],
]);

function environmentOf(options: GitOptions, call: readonly string[]): NodeJS.ProcessEnv {
  const { environment = process.env, standardSettingsFiles = false, realHistory } = options;
  // Options and settings can stand before it.
  const command = call.find((word) => /^[a-z][a-z-]*$/.test(word)) ?? "";
  const settings = {
    ...(command !== "gc" && UNTIDIED),
    // What lies in the operator's submodules stays as it is.
    ...(command === "read-tree" && { "submodule.recurse": "false" }),
    ...(options.isForeign && { "core.fsmonitor": "false" }),
    ...(realHistory && REAL_HISTORY),
    ...options.settings,
  };
  const kept = standardSettingsFiles ? [] : KEPT_GIT_SETTINGS_FILES;
  const language = STARTING_PROGRAMS.has(command) ? IN_ENGLISH : undefined;
  return {
    ...gitRunEnvironment(environment, kept, language),
    // Otherwise a replacement object could stand in for the commit that was checked and is being
    // merged.
    GIT_NO_REPLACE_OBJECTS: "1",
    ...(realHistory && { GIT_GRAFT_FILE: devNull }),
    ...(options.isForeign && { GIT_ALLOW_PROTOCOL: "none" }),
    ...settingsVariables(settings),
    ...options.variables,
  };
}

/**
 * Passed as variables because the option `-c` can't express a branch with an equals sign in its
 * name.
 */
function settingsVariables(settings: Record<string, string>): Record<string, string> {
  const entries = Object.entries(settings);
  const variables = entries.flatMap(([name, value], at) => [
    [`GIT_CONFIG_KEY_${at}`, name],
    [`GIT_CONFIG_VALUE_${at}`, value],
  ]);
  return entries.length === 0
    ? {}
    : { GIT_CONFIG_COUNT: String(entries.length), ...Object.fromEntries(variables) };
}

/**
 * An environment in which git reads the operator's own settings files, and answers in English,
 * since some of its messages are recognised.
 */
export function gitRunEnvironment(
  base: NodeJS.ProcessEnv = process.env,
  kept: readonly string[] = KEPT_GIT_SETTINGS_FILES,
  language: Record<string, string> = { LC_ALL: "C" },
): NodeJS.ProcessEnv {
  const entries = Object.entries(base).filter(([written]) => {
    const name = written.toUpperCase();
    if (name === "LANGUAGE" || name in language) return false;
    return !name.startsWith("GIT_") || kept.includes(name);
  });
  return { ...Object.fromEntries(entries), ...language };
}
