import path from "node:path";
import type { ProgramResult } from "../../platform/processes.js";
import { AgentBridgeError } from "../agentBridgeError.js";
import { ownFolderNamedAround } from "./folders.js";

/** The result of one git command. */
export type GitAnswer<T = string> = GitDone<T> | GitFailure;

interface GitDone<T = string> {
  ok: true;
  value: T;
  /** Git printed more than was kept. */
  cut?: true;
}

export interface GitFailure {
  ok: false;
  /** The reason in one line. Empty when git exceeded its time limit. */
  detail: string;
  /** The whole error message for the operator, including the command. */
  message: string;
  /**
   * Everything that git printed. Empty when git was stopped, because the output doesn't explain
   * that.
   */
  said: string;
  /** Git's exit code, unless git was stopped. */
  code?: number;
  /**
   * The output, if any. Some commands report a result with an exit code other than 0, for example a
   * merge with conflicts.
   */
  stdout?: string;
  /** Git wasn't started there, since the repository isn't known to be the operator's. */
  notLookedAt?: true;
  /** Git isn't installed. */
  missing?: true;
  /** The system's error code if git is installed but couldn't be started. */
  notStarted?: string;
  timedOut?: true;
  /** Another git command holds a lock. */
  busy?: true;
  lockFile?: string;
}

/** The value of a successful answer. Throws git's error message otherwise. */
export function required<T>(answer: GitAnswer<T>): T {
  if (answer.ok) return answer.value;
  throw new AgentBridgeError(answer.message);
}

/** The value of a successful answer, or null. */
export function orNull<T>(answer: GitAnswer<T>): T | null {
  return answer.ok ? answer.value : null;
}

/**
 * Converts the text of a successful answer. `read` returns undefined for a text that it can't
 * convert.
 */
export function readAs<T>(answer: GitAnswer, read: (text: string) => T | undefined): GitAnswer<T> {
  if (!answer.ok) return answer;
  const value = read(answer.value);
  if (value !== undefined) return { ok: true, value };
  const detail = "git gave an answer that can't be read";
  return { ok: false, detail, message: detail, said: "" };
}

/** Removes only the line end, because a path may itself begin or end with white space. */
export function printedPath(text: string): string | undefined {
  return text.replace(/\n$/, "") || undefined;
}

/**
 * Whether git reported that the folder belongs to no repository. A worktree whose repository was
 * moved isn't such a folder: there, git names the place at which it looked.
 */
export function saysNoRepository(failure: GitFailure): boolean {
  return /not a git repository \(/i.test(failure.said);
}

interface Call {
  folder: string;
  command: string;
  atMost: number;
  /** Of the output. */
  encoding: BufferEncoding;
}

export function answerOf({ end, stdout, stderr }: ProgramResult, call: Call): GitAnswer {
  if (end.kind === "exited" && end.code === 0) {
    const value = stdout.bytes.toString(call.encoding);
    return { ok: true, value, ...(stdout.cut && { cut: true }) };
  }
  const failed = (why: string) => `${call.command} failed: ${why}`;
  switch (end.kind) {
    case "exited": {
      const kept = stderr.cut ? withoutFirstLine(stderr.text) : stderr.text;
      const errors = withPlace(kept, call.folder);
      const said = errors.trim() || stdout.text.trim();
      const nothing = `git exited ${end.code}`;
      const cause = knownCause(errors);
      const detail = cause ?? (gitReason(errors) || gitReason(stdout.text) || nothing);
      const whole = failed(said || nothing);
      const message = cause === undefined ? whole : `${cause}. ${whole}`;
      const lock = heldLock(errors, call.folder);
      return { ok: false, detail, message, said, code: end.code, stdout: stdout.text, ...lock };
    }
    case "time-limit": {
      const message = failed("git gave no answer in time");
      return { ok: false, detail: "", message, said: "", timedOut: true };
    }
    case "too-long": {
      const most = Math.round(call.atMost / (1024 * 1024));
      const detail = `wrote more than ${most} MB, more than Ostrand reads at once; nothing from it was used`;
      return { ok: false, detail: `git ${detail}`, message: `${call.command} ${detail}`, said: "" };
    }
    case "signal": {
      const detail = `git was ended by ${end.signal}`;
      return { ok: false, detail, message: failed(detail), said: "" };
    }
    case "not-started": {
      const missing = end.code === "ENOENT";
      const detail = missing ? "git could not be started" : end.error.message;
      const failure = { ok: false, detail, message: failed(detail), said: "" } as const;
      return missing ? { ...failure, missing } : { ...failure, notStarted: end.code };
    }
  }
}

/** When only the end of the output was kept, its first line is incomplete. */
function withoutFirstLine(text: string): string {
  const end = text.indexOf("\n");
  return end === -1 ? "" : text.slice(end + 1);
}

const WITHOUT_PLACE = /^(fatal: not a git repository: )\(null\)$/m;

/** Newer versions of git don't name the place at which they found no git folder. */
function withPlace(errors: string, folder: string): string {
  return errors.replace(WITHOUT_PLACE, (said, words) => {
    const place = ownFolderNamedAround(folder);
    return place === null ? said : words + place;
  });
}

/** Causes that git's own words hide, with what the operator can do about them. */
const KNOWN_CAUSES: readonly [said: RegExp, explain: (name: string) => string][] = [
  [
    /^fatal: not a git repository: (.+)[\\/]\.git[\\/]worktrees[\\/]/m,
    (place) =>
      `the repository of this copy no longer lies at ${place} — if you moved or renamed it, run “git worktree repair” in its new folder`,
  ],
  [
    /^.*: ([^\s:]+): (?:command )?not found$/m,
    (program) => `a filter or hook of this repository needs ${program}, which isn't installed`,
  ],
];

function knownCause(errors: string): string | undefined {
  for (const [said, explain] of KNOWN_CAUSES) {
    const name = said.exec(errors)?.[1];
    if (name !== undefined) return explain(name);
  }
  return undefined;
}

/** Git's reason for a refusal, in one line. Any number of warnings may precede it. */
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

const LOCK_HELD = /\.lock'?:\s*File exists|could not lock config file .+: File exists/i;
const LOCK_HELD_FILE = /Unable to create '([^']+\.lock)':\s*File exists/i;
const CONFIG_LOCK_HELD = /could not lock config file (.+?): File exists/i;

function heldLock(stderr: string, folder: string): Pick<GitFailure, "busy" | "lockFile"> {
  if (!LOCK_HELD.test(stderr)) return {};
  const named = LOCK_HELD_FILE.exec(stderr)?.[1];
  // Here git names the settings file. Its lock is the same path with `.lock`.
  const settings = CONFIG_LOCK_HELD.exec(stderr)?.[1];
  const lock = named ?? (settings === undefined ? undefined : `${settings}.lock`);
  return { busy: true, ...(lock !== undefined && { lockFile: path.resolve(folder, lock) }) };
}
