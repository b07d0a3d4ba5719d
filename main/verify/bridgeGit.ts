import type { ProgramResult } from "../platform/processes.js";
import { callGit } from "../repository/git.js";

/** A refusal of the workspace bridge: a whole sentence for the operator, and nothing else. */
export class AgentBridgeError extends Error {
  override readonly name: string = "AgentBridgeError";
}

const MIB = 1024 * 1024;
export const GIT_MAX_BUFFER = 4 * MIB;
/** For the lists that name every untracked file: about a million names. */
export const OBSERVE_MAX_BUFFER = 64 * MIB;
const ASK_MAX_BUFFER = 8 * MIB;

export interface BridgeGitOptions {
  /** More output on either stream fails the call: nothing is judged by a part of a list. */
  atMost?: number;
  timeLimitMs?: number;
  /** Laid over git's environment. */
  variables?: Record<string, string>;
  /** Written to git's standard input. */
  input?: string;
}

/** Git's standard output. Fails with an `AgentBridgeError` in git's own words. */
export async function runGit(
  folder: string,
  gitArguments: readonly string[],
  options: BridgeGitOptions = {},
): Promise<string> {
  const atMost = options.atMost ?? GIT_MAX_BUFFER;
  const { end, stdout, stderr } = await startGit(folder, gitArguments, { ...options, atMost });
  if (end.kind === "exited" && end.code === 0) return stdout.text;
  const command = `git ${gitArguments.join(" ")}`;
  if (end.kind === "too-long") {
    throw new AgentBridgeError(
      `${command} wrote more than ${Math.round(atMost / MIB)} MB, more than Ostrand reads at once; nothing from it was used`,
    );
  }
  // What a git that was killed had printed by then is no reason.
  const said = end.kind === "exited" ? stderr.text.trim() || stdout.text.trim() : "";
  const words = said || endInWords(end);
  throw new AgentBridgeError(`${command} failed: ${words}`);
}

export interface GitAnswer {
  ok: boolean;
  stdout: string;
  stderr: string;
}

/** For questions whose failure is an answer too. Never fails. */
export async function askGit(
  folder: string,
  gitArguments: readonly string[],
  options: BridgeGitOptions = {},
): Promise<GitAnswer> {
  const { end, stdout, stderr } = await startGit(folder, gitArguments, {
    atMost: ASK_MAX_BUFFER,
    ...options,
  });
  const ok = end.kind === "exited" && end.code === 0;
  return { ok, stdout: stdout.text, stderr: stderr.text };
}

/** The standard output, or null when git gave no answer. */
export async function tryGit(
  folder: string,
  gitArguments: readonly string[],
  options?: BridgeGitOptions,
): Promise<string | null> {
  const { ok, stdout } = await askGit(folder, gitArguments, options);
  return ok ? stdout : null;
}

/** A path that git answers with; null when it gives none. */
export async function gitPath(
  folder: string,
  question: readonly string[],
  options?: BridgeGitOptions,
): Promise<string | null> {
  const asked = ["rev-parse", "--path-format=absolute", ...question];
  const answer = await tryGit(folder, asked, options);
  return answer === null ? null : withoutLineFeed(answer) || null;
}

/** A path as git printed it. It may itself begin or end in white space. */
export function withoutLineFeed(answer: string): string {
  return answer.replace(/\n$/, "");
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

/** Nobody may put another commit in the place of the one that was checked and is merged. */
const REAL_OBJECTS = { GIT_NO_REPLACE_OBJECTS: "1" };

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
  {
    atMost = GIT_MAX_BUFFER,
    timeLimitMs = limitOf(gitArguments),
    variables,
    input,
  }: BridgeGitOptions,
): Promise<ProgramResult> {
  const observes = gitArguments[0] === "status" || gitArguments[0] === "diff";
  for (let tries = observes ? OBSERVING_TRIES : 1; ; tries -= 1) {
    const result = await callGit([...(observes ? OBSERVING : []), "-C", folder, ...gitArguments], {
      variables: { ...REAL_OBJECTS, ...variables },
      timeLimitMs,
      input,
      stdout: { atMost },
      stderr: { atMost },
    });
    if (tries === 1 || !foundFileCutShort(result)) return result;
  }
}

function endInWords(end: ProgramResult["end"]): string {
  switch (end.kind) {
    case "not-started":
      return end.code === "ENOENT" ? "git could not be started" : end.error.message;
    case "exited":
      return `git exited ${end.code}`;
    case "signal":
      return `git was ended by ${end.signal}`;
    default:
      return "git gave no answer in time";
  }
}
