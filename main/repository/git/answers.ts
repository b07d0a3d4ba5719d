import path from "node:path";
import type { ProgramResult } from "../../platform/processes.js";
import { AgentBridgeError } from "../agentBridgeError.js";

/** What became of one call of git. */
export type GitAnswer<T = string> = GitDone<T> | GitFailure;

interface GitDone<T = string> {
  ok: true;
  value: T;
  /** Git printed more than was kept. */
  cut?: true;
}

export interface GitFailure {
  ok: false;
  /** Why, in one line. Empty when the time limit stopped git. */
  detail: string;
  /** The whole of it for the operator, with the command. */
  message: string;
  /** All that git said. Empty when it didn't end by itself: that is no reason then. */
  said: string;
  /** Git's exit code, when it ended by itself. */
  code?: number;
  /** Beside an exit code: some commands answer by both, as a merge with conflicts does. */
  stdout?: string;
  /** There is no git. */
  missing?: true;
  timedOut?: true;
  /** Git found a lock of its own. */
  busy?: true;
  lockFile?: string;
}

/** What was asked for. A failure is thrown in git's own words. */
export function required<T>(answer: GitAnswer<T>): T {
  if (answer.ok) return answer.value;
  throw new AgentBridgeError(answer.message);
}

/** What was asked for, or null when git gave no answer. */
export function orNull<T>(answer: GitAnswer<T>): T | null {
  return answer.ok ? answer.value : null;
}

/** The answer as what was asked for. `read` gives undefined for a text that isn't one. */
export function readAs<T>(answer: GitAnswer, read: (text: string) => T | undefined): GitAnswer<T> {
  if (!answer.ok) return answer;
  const value = read(answer.value);
  if (value !== undefined) return { ok: true, value };
  const detail = "git gave an answer that can't be read";
  return { ok: false, detail, message: detail, said: "" };
}

/** A path as git printed it. It may itself begin or end in white space. */
export function printedPath(text: string): string | undefined {
  return text.replace(/\n$/, "") || undefined;
}

/** Git says that the folder belongs to no repository. */
export function saysNoRepository(failure: GitFailure): boolean {
  return /not a git repository/i.test(failure.said);
}

interface Call {
  folder: string;
  command: string;
  atMost: number;
}

export function answerOf({ end, stdout, stderr }: ProgramResult, call: Call): GitAnswer {
  if (end.kind === "exited" && end.code === 0) {
    return { ok: true, value: stdout.text, ...(stdout.cut && { cut: true }) };
  }
  const failed = (why: string) => `${call.command} failed: ${why}`;
  switch (end.kind) {
    case "exited": {
      const errors = stderr.cut ? withoutFirstLine(stderr.text) : stderr.text;
      const said = errors.trim() || stdout.text.trim();
      const nothing = `git exited ${end.code}`;
      const detail = gitReason(errors) || gitReason(stdout.text) || nothing;
      const message = failed(said || nothing);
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
      return missing ? { ...failure, missing } : failure;
    }
  }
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

const LOCK_HELD = /\.lock'?:\s*File exists|could not lock config file .+: File exists/i;
const LOCK_HELD_FILE = /Unable to create '([^']+\.lock)':\s*File exists/i;
const CONFIG_LOCK_HELD = /could not lock config file (.+?): File exists/i;

function heldLock(stderr: string, folder: string): Pick<GitFailure, "busy" | "lockFile"> {
  if (!LOCK_HELD.test(stderr)) return {};
  const named = LOCK_HELD_FILE.exec(stderr)?.[1];
  // Git names the settings file, and takes its lock beside it.
  const settings = CONFIG_LOCK_HELD.exec(stderr)?.[1];
  const lock = named ?? (settings === undefined ? undefined : `${settings}.lock`);
  return { busy: true, ...(lock !== undefined && { lockFile: path.resolve(folder, lock) }) };
}
