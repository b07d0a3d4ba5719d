import { errorMessageOf } from "../../common/lib/errorMessage.js";
import {
  isJsonObject,
  type JsonObject,
  parseJson,
  parseJsonOrThrow,
} from "../../common/lib/json.js";
import { errorCodeOf, isHeldHandleCode, isMissing, retryWhileHeld } from "../platform/heldFiles.js";
import {
  createWholeFile,
  pathPresent,
  removeQuietly,
  temporarySibling,
} from "../platform/wholeFiles.js";
import { type BoardEffects, realEffects } from "./effects.js";
import { EventLockReleaseBlockedError, LeaseNotPutBackError } from "./errors.js";
import { eventChainHeadAnchorPath } from "./headRecords.js";

/**
 * Releases the two locks of a record: the append lock, and the one that is held while a stale append
 * lock is cleared. The lock file is never deleted directly: after it was read, the operator may have
 * cleared it and another writer may have taken the lock. The file is first moved to a unique name
 * and read there. If it belongs to somebody else, it is put back.
 */

const RELEASE_BUDGET_MS = 2000;
const RETRY_PAUSE_MS = 10;

/**
 * Releases the append lock if its file still has this token. False if there was no file to remove.
 */
export async function releaseLease(
  lockPath: string,
  purpose: string,
  token: string,
  effects: BoardEffects = realEffects,
): Promise<boolean> {
  const isOwn = (raw: Buffer) => {
    const lease = parsedLease(raw);
    return (
      lease?.version === 1 &&
      lease.leaseVersion === 1 &&
      lease.leasePurpose === purpose &&
      lease.leaseToken === token
    );
  };
  const releaseWithin = async (budgetMs: number) => {
    const deadline = effects.elapsed() + budgetMs;
    try {
      return await retryWhileHeld(() => releaseOnce(lockPath, isOwn, deadline, effects), {
        pauseMs: RETRY_PAUSE_MS,
        budgetMs,
        clock: effects,
      });
    } catch (error) {
      const code = errorCodeOf(error);
      throw isHeldHandleCode(code) ? new EventLockReleaseBlockedError(lockPath, code) : error;
    }
  };
  try {
    return await releaseWithin(RELEASE_BUDGET_MS);
  } catch (error) {
    if (error instanceof EventLockReleaseBlockedError) {
      void keepReleasingInBackground(releaseWithin, effects);
    }
    throw error;
  }
}

/** One attempt. Throws the file's own error code when another program has the lock file open. */
async function releaseOnce(
  lockPath: string,
  isOwn: (raw: Buffer) => boolean,
  deadline: number,
  effects: BoardEffects,
): Promise<boolean> {
  let raw: Buffer;
  try {
    raw = await effects.files.readFile(lockPath);
    parseJsonOrThrow(raw.toString());
  } catch (error) {
    const code = errorCodeOf(error);
    if (code === "ENOENT") return false;
    if (isHeldHandleCode(code)) throw error;
    throw new Error(
      `event append lock ownership cannot be verified at ${lockPath}; refusing to unlink: ${errorMessageOf(error)}`,
    );
  }
  const ownershipChanged = `event append lock ownership changed at ${lockPath}; refusing to unlink a replacement lease`;
  if (!isOwn(raw)) throw new Error(ownershipChanged);

  const taken = await takeLeaseAside(lockPath, isOwn, deadline, effects);
  switch (taken.outcome) {
    case "gone":
    case "removed":
      return taken.outcome === "removed";
    case "put-back":
      throw new Error(ownershipChanged);
    case "unread-put-back":
      if (isHeldHandleCode(taken.code))
        throw new EventLockReleaseBlockedError(lockPath, taken.code);
      throw new Error(
        `event append lock at ${lockPath} couldn't be read back after it was moved (${taken.code}), so it was put back and not removed`,
      );
    case "stuck":
      throw new EventLockReleaseBlockedError(lockPath, taken.code);
    case "put-back-changed":
    case "not-put-back":
      throw notPutBack(lockPath, taken);
  }
}

const BACKGROUND_BUDGET_MS = 200;
const FIRST_BACKGROUND_PAUSE_MS = 250;
const LONGEST_BACKGROUND_PAUSE_MS = 5000;
const BLOCKED_RELEASE_RETRY_MS = 10 * 60_000;

async function keepReleasingInBackground(
  releaseWithin: (budgetMs: number) => Promise<boolean>,
  effects: BoardEffects,
): Promise<void> {
  const start = effects.elapsed();
  let pauseMs = FIRST_BACKGROUND_PAUSE_MS;
  do {
    await effects.pause(pauseMs, { ref: false });
    try {
      await releaseWithin(BACKGROUND_BUDGET_MS);
      return;
    } catch (error) {
      // The caller has already been answered, so this can only be logged.
      if (error instanceof LeaseNotPutBackError) console.error(`[board] ${error.message}`);
      if (!(error instanceof EventLockReleaseBlockedError)) return;
    }
    pauseMs = Math.min(pauseMs * 2, LONGEST_BACKGROUND_PAUSE_MS);
  } while (effects.elapsed() - start < BLOCKED_RELEASE_RETRY_MS);
}

/** Releases the lock for clearing, from `takeClearMutex`. Anybody else's file stays. */
export async function releaseOwnedFile(
  filePath: string,
  token: string,
  effects: BoardEffects = realEffects,
): Promise<void> {
  const deadline = effects.elapsed() + RELEASE_BUDGET_MS;
  const isOwn = (raw: Buffer) => {
    const lease = parsedLease(raw);
    return lease?.pid === process.pid && lease.leaseToken === token;
  };
  for (;;) {
    let mayTryAgain = (code: string) => code !== "ENOENT";
    try {
      if (!isOwn(await effects.files.readFile(filePath))) return;
      mayTryAgain = isHeldHandleCode;
      const taken = await takeLeaseAside(filePath, isOwn, deadline, effects);
      if (taken.outcome === "not-put-back" || taken.outcome === "put-back-changed") {
        throw notPutBack(filePath, taken);
      }
      return;
    } catch (error) {
      if (error instanceof LeaseNotPutBackError) throw error;
      if (!mayTryAgain(errorCodeOf(error)) || effects.elapsed() >= deadline) return;
    }
    await effects.pause(RETRY_PAUSE_MS);
  }
}

type TakenAside =
  | { outcome: "gone" | "removed" }
  /** The file belonged to another writer and was put back. */
  | { outcome: "put-back"; aside: string }
  /** The same, but somebody wrote to the record while the lock file was missing. */
  | { outcome: "put-back-changed"; aside: string }
  /** The file couldn't be read and was put back. */
  | { outcome: "unread-put-back"; aside: string; code: string }
  /** The file could neither be read nor put back. The lock is free. */
  | { outcome: "stuck"; aside: string; code: string }
  /**
   * The file belonged to another writer and couldn't be put back. `freeCode` is absent when
   * somebody else had taken the lock.
   */
  | { outcome: "not-put-back"; aside: string; freeCode?: string };

/**
 * Call this only after reading the lock file showed that it is one's own. Errors of the first
 * rename are passed on.
 */
async function takeLeaseAside(
  filePath: string,
  isOwn: (raw: Buffer) => boolean,
  deadline: number,
  effects: BoardEffects,
): Promise<TakenAside> {
  const aside = temporarySibling(filePath);
  const untilDeadline = () => ({
    pauseMs: RETRY_PAUSE_MS,
    budgetMs: deadline - effects.elapsed(),
    clock: effects,
  });
  const before = await recordState(filePath, effects);
  try {
    await effects.files.rename(filePath, aside);
  } catch (error) {
    if (errorCodeOf(error) === "ENOENT") return { outcome: "gone" };
    throw error;
  }

  let raw: Buffer | undefined;
  let readCode = "";
  try {
    raw = await retryWhileHeld(() => effects.files.readFile(aside), untilDeadline());
  } catch (error) {
    readCode = errorCodeOf(error) || "EIO";
  }
  if (raw && isOwn(raw)) {
    // If the file can't be deleted, the lock is free nevertheless, and a later clean-up removes the
    // file.
    await retryWhileHeld(() => effects.files.unlink(aside), untilDeadline()).catch(() => {});
    return { outcome: "removed" };
  }

  const back = await putLeaseBack(aside, filePath, raw, effects);
  if (back.state === "back") {
    if (!raw) return { outcome: "unread-put-back", aside, code: readCode };
    const changed = (await recordState(filePath, effects)) !== before;
    return { outcome: changed ? "put-back-changed" : "put-back", aside };
  }
  if (back.state === "stuck" && !raw) return { outcome: "stuck", aside, code: readCode };
  // The file kept its old times, so the next clean-up would delete the file that the error names.
  const now = new Date(effects.now());
  await effects.files.utimes(aside, now, now).catch(() => {});
  return {
    outcome: "not-put-back",
    aside,
    freeCode: back.state === "stuck" ? back.code : undefined,
  };
}

/** Uses a link, because a rename would replace whatever is at the path by now. */
async function putLeaseBack(
  aside: string,
  filePath: string,
  raw: Buffer | undefined,
  effects: BoardEffects,
): Promise<{ state: "back" | "taken" } | { state: "stuck"; code: string }> {
  try {
    await effects.files.link(aside, filePath);
  } catch (error) {
    if (errorCodeOf(error) === "EEXIST" || (await pathPresent(filePath, effects))) {
      return { state: "taken" };
    }
    if (!raw) return { state: "stuck", code: errorCodeOf(error) || "EIO" };
    try {
      if (!(await createWholeFile(filePath, raw, { effects }))) return { state: "taken" };
    } catch (failure) {
      if (await pathPresent(filePath, effects)) return { state: "taken" };
      return { state: "stuck", code: errorCodeOf(failure) || "EIO" };
    }
  }
  await removeQuietly(aside, effects);
  return { state: "back" };
}

function notPutBack(
  lockPath: string,
  taken: { outcome: "put-back-changed" | "not-put-back"; aside: string; freeCode?: string },
): LeaseNotPutBackError {
  const recordChanged = taken.outcome === "put-back-changed";
  return new LeaseNotPutBackError(lockPath, taken.aside, taken.freeCode, recordChanged);
}

function parsedLease(raw: Buffer): JsonObject | undefined {
  const lease = parseJson(raw.toString());
  return isJsonObject(lease) ? lease : undefined;
}

/**
 * A text that changes with every append. Comparing two of them shows whether anybody wrote in
 * between.
 */
async function recordState(lockPath: string, effects: BoardEffects): Promise<string> {
  const eventPath = lockPath.replace(/\.(append|clear)\.lock$/, "");
  if (eventPath === lockPath) return "";
  const states = [eventPath, eventChainHeadAnchorPath(eventPath)].map(async (file) => {
    try {
      const { size, mtimeNs, ino } = await effects.files.stat(file, { bigint: true });
      return `${size}:${mtimeNs}:${ino}`;
    } catch (error) {
      return isMissing(error) ? "missing" : `unreadable ${errorCodeOf(error)}`;
    }
  });
  return (await Promise.all(states)).join("|");
}
