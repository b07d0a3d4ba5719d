/*
 * Tells the page who holds a board's append lock, and removes that lock at the operator's request
 * once its holder is judged dead. Both ways start from `judgeLockFile`, whose verdict and reason
 * decide the note, the refusal or the need for a confirmation. A Clear passes two gates: a map
 * joins requests within this process, and a Clear lock file keeps other processes out. Under that
 * lock file the lease is moved aside, compared and deleted. The record of the Clear is appended
 * last, after both locks are gone.
 */
import { randomBytes } from "node:crypto";
import path from "node:path";
import type { ClearLockResult, EventLockDiagnosis } from "../../common/board/boardRecord.js";
import { HOLDER_NOT_RUNNING } from "../../common/board/recognisedTexts.js";
import { errorMessageOf } from "../../common/lib/errorMessage.js";
import { errorCodeOf } from "../platform/heldFiles.js";
import { compactTimestamp } from "../platform/times.js";
import { pathPresent, removeQuietly } from "../platform/wholeFiles.js";
import { appendBoardEventLine } from "./appendEvent.js";
import { canonicalLockPath, lockPathOf, placeOfLog } from "./appendLock.js";
import { takeClearMutex } from "./clearMutex.js";
import { type BoardEffects, realEffects } from "./effects.js";
import { eventPathOf } from "./headRecords.js";
import { releaseOwnedFile } from "./leaseRelease.js";
import { type JudgedLock, judgeLockFile, restsOnClock } from "./staleLock.js";
import { sweepStaleTempFiles } from "./tempFileSweep.js";

/** Describes who holds the board's append lock. Only reads, and never waits. */
export async function diagnoseEventLock(
  boardFolderPath: string,
  effects: BoardEffects = realEffects,
): Promise<EventLockDiagnosis> {
  const lockPath = lockPathOf(canonicalLockPath(eventPathOf(boardFolderPath)));
  const judged = await judgeLockFile(lockPath, effects);
  if (judged.kind === "absent") {
    return {
      locked: false,
      pid: null,
      acquiredAt: null,
      holderAlive: null,
      unreadable: false,
      needsConfirmation: false,
      note: "",
    };
  }
  const { holder, verdict, reason } = judged;
  // `holderAlive` has three values: "alive" gives true, "dead" gives false and "unknown" gives
  // null, so a holder that can't be judged isn't shown as dead.
  return {
    locked: true,
    pid: holder.pid ?? null,
    acquiredAt: holder.acquiredAt ?? null,
    holderAlive: verdict === "unknown" ? null : verdict === "alive",
    unreadable: !holder.readable,
    needsConfirmation: restsOnClock(reason),
    note: lockHolderNote(judged),
  };
}

function lockHolderNote({ holder, reason }: JudgedLock): string {
  switch (reason) {
    case "predates_boot":
      return `${HOLDER_NOT_RUNNING} — its lease predates this boot`;
    case "probe_dead":
      // A lease with neither host nor version doesn't tell which system its pid belongs to, so a
      // probe on this one proves less and the note adds a warning. Either of the two members is
      // enough for the plain text.
      return holder.host === undefined && holder.leaseVersion === undefined
        ? `${HOLDER_NOT_RUNNING} here (the lease names no host — if a rail runs under WSL or a container on this folder, do not clear)`
        : HOLDER_NOT_RUNNING;
    case "probe_alive":
      return "holder process is alive — or a process that reused its pid; check acquiredAt before anything — do not clear";
    case "foreign_host":
    case "foreign_platform":
      return "lease written on another host or platform — cannot verify here; clear refused";
    case "unreadable_predates_boot":
      return "the lock file can't be read, and it was last changed before this computer started — if no other computer uses this board folder, nothing can still hold it; clearing it asks you to confirm";
    case "predates_boot_pid_running":
      return `the lock names a running process (pid ${holder.pid ?? "?"}), but it is stamped from before this computer started — usually a different program that reused the number, or a clock that jumped; clearing it asks you to confirm`;
    case "unreadable":
      return "lock file unreadable — clear refused; inspect manually";
    case "read_error":
      return "the lock file exists but can't be opened right now (permissions or another program) — clear refused; check again, or inspect the file";
    case "no_pid":
      return "holder pid unknown";
  }
}

interface ClearOptions {
  /** The operator confirmed that the lock may be removed. */
  confirmed?: boolean;
  /** The older name for `confirmed`, which the page still sends. */
  confirmUnreadable?: boolean;
  effects?: BoardEffects;
}

/**
 * Running Clears by resolved board path. An entry lasts until its Clear settles.
 */
const clearsInFlight = new Map<string, Promise<ClearLockResult>>();

/**
 * Removes the append lock's file at the operator's request, provided that its owner is gone, and
 * records that. A second request while one is running gets the same result.
 */
export async function clearStaleEventLock(
  boardFolderPath: string,
  options: ClearOptions = {},
): Promise<ClearLockResult> {
  const key = path.resolve(boardFolderPath);
  const running = clearsInFlight.get(key);
  // The options of the later request aren't looked at. It gets the first one's answer, even if it
  // alone carried a confirmation.
  if (running) return running;
  // Nothing is awaited between the lookup and `set`, so two requests in this process can't both
  // find the map empty. `finally` also runs after a rejection, so a failed Clear doesn't block
  // later ones.
  const clear = clearStaleEventLockOnce(boardFolderPath, options).finally(() =>
    clearsInFlight.delete(key),
  );
  clearsInFlight.set(key, clear);
  return clear;
}

async function clearStaleEventLockOnce(
  boardFolderPath: string,
  { confirmed, confirmUnreadable, effects = realEffects }: ClearOptions,
): Promise<ClearLockResult> {
  const isConfirmed = confirmed === true || confirmUnreadable === true;
  const eventPath = placeOfLog(eventPathOf(boardFolderPath));
  const lockPath = lockPathOf(eventPath);
  // Without a lock there is nothing to do, so neither a Clear lock file nor a record is made.
  if (!(await pathPresent(lockPath, effects))) return { ok: true };

  const mutexPath = `${eventPath}.clear.lock`;
  const mutex = await takeClearMutex(mutexPath, isConfirmed, effects);
  if (!mutex.ok) return mutex;
  let clear: Removal;
  try {
    clear = await removeDeadLease(lockPath, isConfirmed, effects);
    // Runs while the Clear lock is still held, and not after a refusal.
    if (clear.removed) await sweepStaleTempFiles(eventPath, effects);
  } finally {
    // Releases by token, which ties the release to the lock file that this call created, and does
    // so even if the removal throws.
    await releaseOwnedFile(mutexPath, mutex.token, effects);
  }
  if (clear.removed) {
    // The lock is already gone, so a failure to record that isn't reported.
    await appendBoardEventLine(boardFolderPath, clearRecord(clear.removed, effects), effects).catch(
      () => {},
    );
  }
  return clear.answer;
}

/**
 * `answer` goes to the operator, while `removed` decides whether temporary files are swept and a
 * record is written.
 */
interface Removal {
  answer: ClearLockResult;
  /** The removed lock. Absent when there is nothing to record. */
  removed?: JudgedLock;
}

/**
 * A lock that vanished by itself is a success for the operator, but this Clear removed nothing, so
 * it records nothing.
 */
const NOTHING_THERE: Removal = { answer: { ok: true } };

function refused(reason: string, needsConfirmation?: true): Removal {
  return { answer: { ok: false, reason, ...(needsConfirmation && { needsConfirmation }) } };
}

/**
 * Checks the lock file, reads it again, renames it and reads it once more, so that an active
 * writer's lock is never removed.
 */
async function removeDeadLease(
  lockPath: string,
  confirmed: boolean,
  effects: BoardEffects,
): Promise<Removal> {
  const judged = await judgeLockFile(lockPath, effects);
  if (judged.kind === "absent") return NOTHING_THERE;
  // Comes before any look at `confirmed`, so a confirmation can't override a holder that is alive
  // or unknown.
  if (judged.verdict !== "dead") {
    return refused(
      "clear refused: the lock holder is alive or unknown — clearing a live lock corrupts the chain.",
    );
  }
  if (restsOnClock(judged.reason) && !confirmed) return refused(confirmationReason(judged), true);

  // The new name is in the same folder, so the rename stays within one file system. The pid and
  // random bytes keep the names of different Clears apart.
  const aside = `${lockPath}.clearing-${process.pid}-${randomBytes(4).toString("hex")}`;
  try {
    // Compares whole contents, so a lease taken by another writer since the judgement shows up
    // even if it names the same pid. A writer can still come between this read and the rename,
    // which is why the moved file is read as well.
    if (!(await effects.files.readFile(lockPath)).equals(judged.raw)) {
      return refused(
        "clear refused: the lock changed while clearing (another writer took it); nothing was moved.",
      );
    }
    await effects.files.rename(lockPath, aside);
  } catch (error) {
    if (errorCodeOf(error) === "ENOENT") return NOTHING_THERE;
    return refused(errorMessageOf(error));
  }

  // A failed read gives null and is treated like a changed lease: the file is put back, not
  // deleted.
  const moved = await effects.files.readFile(aside).catch(() => null);
  if (moved?.equals(judged.raw)) {
    await removeQuietly(aside, effects);
    return { answer: { ok: true }, removed: judged };
  }
  try {
    // `link` fails if the path exists, whereas `rename` could replace a lease that a writer took
    // in the meantime.
    await effects.files.link(aside, lockPath);
  } catch {
    return refused(
      `clear stopped: the lock changed while clearing and could not be put back — stop your agents and check the board before writing again (the lock file is kept at ${aside}).`,
    );
  }
  // Both names now refer to the same file, so removing this one leaves the restored lock in place.
  await removeQuietly(aside, effects);
  return refused(
    "clear refused: the lock changed while clearing (another writer took it), so it was put back.",
  );
}

function confirmationReason({ reason, holder }: JudgedLock): string {
  return reason === "predates_boot_pid_running"
    ? `clear needs your confirmation: the lock names pid ${holder.pid ?? "?"}, which is running, but the lock is stamped from before this computer started. That is usually a different program that reused the number, or a clock that jumped. Clear it only if nothing is writing to this board right now.`
    : "clear needs your confirmation: the lock file can't be read, so its holder can't be named. It was last changed before this computer started; clear it only if no other computer uses this board folder.";
}

function clearRecord({ holder, reason }: JudgedLock, effects: BoardEffects) {
  const now = new Date(effects.now());
  // The two flags become undefined instead of false, and the canonical text skips undefined
  // members. A Clear after `probe_dead` therefore carries neither flag.
  return {
    id: `lock-clear-${compactTimestamp(now)}-${randomBytes(3).toString("hex")}`,
    type: "operator_maintenance" as const,
    action: "clear_stale_event_lock",
    actor: "operator",
    clearedPid: holder.pid ?? null,
    lockAcquiredAt: holder.acquiredAt ?? null,
    holderReason: reason,
    unreadableLease: reason === "unreadable_predates_boot" || undefined,
    confirmed: restsOnClock(reason) || undefined,
    at: now.toISOString(),
  };
}
