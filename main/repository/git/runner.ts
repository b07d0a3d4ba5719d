import { devNull } from "node:os";
import { type ProgramResult, runProgram } from "../../platform/processes.js";
import { killProcessTree } from "../../platform/processStops.js";
import { answerOf, type GitAnswer, orNull, required } from "./answers.js";

/**
 * How git is started, everywhere: by its full path, since agents write in the folders it runs in, and
 * without the variables that would make it answer for another repository. What several modules ask has
 * a file of its own beside this one.
 */

const MIB = 1024 * 1024;
export const GIT_MAX_BUFFER = 4 * MIB;
/** For the lists that name every untracked file: about a million names. */
export const OBSERVE_MAX_BUFFER = 64 * MIB;
const GIT_OUTPUT_KEEP_BYTES = 64 * 1024;

export interface GitOptions {
  /** Default: two minutes, and an hour for a merge or a new work tree. */
  timeLimitMs?: number;
  /** More output on either stream fails the call: nothing is judged by a part of a list. */
  atMost?: number;
  /** Instead, any amount is fine: the first 64 KiB are kept, and the last of the error output. */
  keepPart?: boolean;
  /** Gets the whole standard output, of which nothing is kept then. */
  onStdout?: (chunk: Buffer) => void;
  /** Written to git's standard input. */
  input?: string | Uint8Array;
  /** Git's settings for this call, by their names. They outrank those of every file. */
  settings?: Record<string, string>;
  /** Laid over git's environment. */
  variables?: Record<string, string>;
  /** Reads commits alone: an agent can write grafts, and the graph that git keeps for speed. */
  realHistory?: boolean;
  /** Settings files that the environment names don't count. */
  standardSettingsFiles?: boolean;
  /** Cleaned of git's own variables. Default: this process's own. */
  environment?: NodeJS.ProcessEnv;
}

/** Runs git in a folder. Never fails: whatever became of it is in the answer. */
export async function askGit(
  folder: string,
  gitArguments: readonly string[],
  options: GitOptions = {},
): Promise<GitAnswer> {
  const { atMost = GIT_MAX_BUFFER } = options;
  const result = await startGit(folder, gitArguments, { ...options, atMost });
  return answerOf(result, { folder, command: `git ${gitArguments.join(" ")}`, atMost });
}

/** Git's standard output. Fails in git's own words. */
export async function runGit(
  folder: string,
  gitArguments: readonly string[],
  options?: GitOptions,
): Promise<string> {
  return required(await askGit(folder, gitArguments, options));
}

/** Git's standard output, or null when git gave no answer. */
export async function tryGit(
  folder: string,
  gitArguments: readonly string[],
  options?: GitOptions,
): Promise<string | null> {
  return orNull(await askGit(folder, gitArguments, options));
}

/**
 * Storing what it learnt, git would take the index lock, and an agent's own git would fail. And the
 * repository's settings are anybody's: a file monitor can say that nothing changed, and without a
 * file's full times and numbers an edit of the same length can pass for the old text.
 */
const OBSERVING = [
  "--no-optional-locks",
  ...["-c", "core.fsmonitor=false"],
  ...["-c", "core.trustctime=true"],
  ...["-c", "core.checkStat=default"],
];

/** How often git may look: it gives up when an agent cuts a file short while git reads it. */
const OBSERVING_TRIES = 5;

function foundFileCutShort({ end, stderr }: ProgramResult): boolean {
  if (end.kind === "signal") return end.signal === "SIGBUS";
  return end.kind === "exited" && end.code !== 0 && /^error: short read /m.test(stderr.text);
}

/**
 * Git waits for ever on a named pipe that stands in the place of one of its files, and the board's
 * lock may be held meanwhile. Checking out or merging a large repository is honest work for long.
 */
const QUESTION_LIMIT_MS = 2 * 60_000;
const WORK_LIMIT_MS = 60 * 60_000;

function limitOf([command, verb]: readonly string[]): number {
  const works = command === "merge" || (command === "worktree" && verb !== "list");
  return works ? WORK_LIMIT_MS : QUESTION_LIMIT_MS;
}

async function startGit(
  folder: string,
  gitArguments: readonly string[],
  options: GitOptions & { atMost: number },
): Promise<ProgramResult> {
  const { atMost, keepPart, onStdout } = options;
  const observes = gitArguments[0] === "status" || gitArguments[0] === "diff";
  const call = [...(observes ? OBSERVING : []), "-C", folder, ...gitArguments];
  const kept = keepPart ? { bytes: GIT_OUTPUT_KEEP_BYTES } : null;
  for (let tries = observes ? OBSERVING_TRIES : 1; ; tries -= 1) {
    const result = await runProgram("git", call, {
      environment: environmentOf(options),
      timeLimitMs: options.timeLimitMs ?? limitOf(gitArguments),
      input: options.input,
      stdout: onStdout ? { stream: onStdout } : kept ? { keep: "head", ...kept } : { atMost },
      stderr: kept ? { keep: "tail", ...kept } : { atMost },
      ownGroup: true,
      // Asked first, git removes its own lock files.
      stop: killProcessTree,
    });
    if (tries === 1 || !foundFileCutShort(result)) return result;
  }
}

// The environment

const KEPT_GIT_SETTINGS_FILES: readonly string[] = [
  "GIT_CONFIG_GLOBAL",
  "GIT_CONFIG_SYSTEM",
  "GIT_CONFIG_NOSYSTEM",
];

/** With a word about the graft file, git's own reason would be hard to find. */
const REAL_HISTORY = { "core.commitGraph": "false", "advice.graftFileDeprecated": "false" };

function environmentOf(options: GitOptions): NodeJS.ProcessEnv {
  const { environment = process.env, standardSettingsFiles = false, realHistory } = options;
  const settings = { ...(realHistory && REAL_HISTORY), ...options.settings };
  return {
    ...gitRunEnvironment(environment, standardSettingsFiles ? [] : KEPT_GIT_SETTINGS_FILES),
    // Nobody may put another commit in the place of the one that was checked and is merged.
    GIT_NO_REPLACE_OBJECTS: "1",
    ...(realHistory && { GIT_GRAFT_FILE: devNull }),
    ...settingsVariables(settings),
    ...options.variables,
  };
}

/** Unlike the option `-c`, they can hold a branch with an equals sign in its name. */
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
 * The environment of a git that answers as the person's own would: it reads the same settings files,
 * and its messages are the English ones that are recognised here.
 */
export function gitRunEnvironment(
  base: NodeJS.ProcessEnv = process.env,
  kept: readonly string[] = KEPT_GIT_SETTINGS_FILES,
): NodeJS.ProcessEnv {
  const entries = Object.entries(base).filter(([written]) => {
    const name = written.toUpperCase();
    if (name === "LANGUAGE" || name === "LC_ALL") return false;
    return !name.startsWith("GIT_") || kept.includes(name);
  });
  return { ...Object.fromEntries(entries), LC_ALL: "C" };
}
