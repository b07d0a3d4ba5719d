import { setTimeout } from "node:timers/promises";
import { errorMessageOf } from "../../common/lib/errorMessage.js";

/** The error's `code`, or an empty text when it has none. */
export function errorCodeOf(error: unknown): string {
  if (typeof error !== "object" || error === null || !("code" in error)) return "";
  return typeof error.code === "string" ? error.code : "";
}

/** The file doesn't exist, or part of its path isn't a folder. */
export function isMissing(error: unknown): boolean {
  const code = errorCodeOf(error);
  return code === "ENOENT" || code === "ENOTDIR";
}

/** The codes that Windows returns while another program has the file open. */
export function isHeldHandleCode(code: string): boolean {
  return code === "EPERM" || code === "EBUSY" || code === "EACCES";
}

const UNWRITABLE: Readonly<Record<string, string>> = {
  EACCES: "this account may not write there",
  EPERM: "this account may not write there",
  EROFS: "the disk can't be written",
  ENOSPC: "the disk is full",
  EDQUOT: "this account has no room left on the disk",
};
const WRITE_PROBLEMS: Readonly<Record<string, string>> = {
  EEXIST: "a file of that name is there",
  ENOTDIR: "a file stands in its path",
  ...UNWRITABLE,
};

/** Why a place can't be written to. Undefined for the codes of other problems. */
export function whyUnwritable(code: string): string | undefined {
  return UNWRITABLE[code];
}

/** Why a file or folder couldn't be created, as part of a sentence for the operator. */
export function whyNotWritten(error: unknown): string {
  return WRITE_PROBLEMS[errorCodeOf(error)] ?? errorMessageOf(error);
}

/** With `ref: false`, the wait doesn't keep the process alive. */
export function pause(ms: number, options: { ref?: boolean } = {}): Promise<void> {
  return setTimeout(ms, undefined, options);
}

/** Checks every 50 ms until the condition is false or the time is up. */
export async function waitWhile(isTrue: () => boolean, atMostMs: number): Promise<void> {
  const deadline = performance.now() + atMostMs;
  while (isTrue() && performance.now() < deadline) await pause(50);
}

interface HeldFileRetry {
  pauseMs: number;
  budgetMs: number;
  /** Tests replace it to avoid real waits. */
  clock?: { elapsed(): number; pause(ms: number): Promise<void> };
}

const realClock = { elapsed: () => performance.now(), pause };

/**
 * Repeats the step while another program has a file open, until the time is up. Any other error is
 * thrown immediately.
 */
export async function retryWhileHeld<T>(
  step: () => Promise<T>,
  { pauseMs, budgetMs, clock = realClock }: HeldFileRetry,
): Promise<T> {
  const deadline = clock.elapsed() + budgetMs;
  for (;;) {
    try {
      return await step();
    } catch (error) {
      if (!isHeldHandleCode(errorCodeOf(error)) || clock.elapsed() >= deadline) throw error;
    }
    await clock.pause(pauseMs);
  }
}
