import { randomBytes } from "node:crypto";
import { readFileSync, unlinkSync } from "node:fs";
import path from "node:path";
import { membersOf, parseJson } from "../../common/lib/json.js";
import { createKeyedQueue } from "../../common/lib/keyedQueue.js";
import { RefusalError } from "../../common/lib/refusals.js";
import { errorCodeOf, isHeldHandleCode, whyUnwritable } from "../platform/heldFiles.js";
import { realPathOfExistingPart } from "../platform/paths.js";
import { createWholeFile, pathPresent } from "../platform/wholeFiles.js";
import {
  assertBoardPathSafe,
  makeBoardFolder,
  placeOnBoard,
  requireStartedBoard,
} from "./boardPathSafety.js";
import { eventChainBoardRoot } from "./boardPlaces.js";
import { type BoardEffects, realEffects } from "./effects.js";
import { EventLockReleaseBlockedError, EventLockWedgedError } from "./errors.js";
import { releaseLease } from "./leaseRelease.js";
import { fastPathEligible, judgeLockFile, type LockJudgement } from "./staleLock.js";
import { sweepStaleTempFiles } from "./tempFileSweep.js";

type LeasePurpose = "event-write" | "lane-verb" | "promotion" | "clear";

/** Passed to the action that runs under the lock. */
export interface EventLockLease {
  readonly token: string;
  readonly lockPath: string;
  readonly purpose: LeasePurpose;
}

export interface EventLogLockOptions {
  /** Default: `event-write`. */
  purpose?: LeasePurpose;
  /**
   * Receives a "Saved, but …" warning when the work is done but the lock file couldn't be removed
   * yet.
   */
  onReleaseBlocked?: (warning: string) => void;
  /** Whether the action wrote anything. By default it is assumed to have. */
  wrote?: () => boolean;
  effects?: BoardEffects;
}

/** Passes the lock's token to git processes of a merge, which run under the same lock. */
export const EVENT_LOCK_LEASE_ENV = "CORVANE_EVENT_LOCK_LEASE";

/** Writers in this process queue here first, without touching the disk. */
const writers = createKeyedQueue();

/**
 * Runs the action while no other writer, in this process or another, can change the board's record.
 * It can't be nested: appends inside it must pass `assumeLocked`.
 */
export async function withEventLogLock<Result>(
  eventPath: string,
  action: (lease: EventLockLease) => Promise<Result>,
  options: EventLogLockOptions = {},
): Promise<Result> {
  const { purpose = "event-write", effects = realEffects } = options;
  assertBoardPathSafe(path.dirname(path.dirname(eventPath)));
  const key = placeOfLog(eventPath);
  return writers.run(key, async () => {
    const held = await acquireCrossProcessEventLock(key, purpose, effects);
    let landed = false;
    try {
      const result = await action(held.lease);
      landed = true;
      return result;
    } finally {
      await release(held, landed, options);
    }
  });
}

/** What keeps a reader from the lock, as it was seen at that moment. */
export type LockObstacle = LockJudgement | { kind: "own_writer" } | { kind: "io_error" };

/**
 * Runs the action under the lock if it is free. Never waits for another writer, but later ones wait
 * for the action, and so does the end of this process.
 */
export async function withFreeEventLog<Result>(
  eventPath: string,
  action: () => Promise<Result>,
  effects: BoardEffects = realEffects,
): Promise<{ result: Result } | { obstacle: LockObstacle }> {
  const key = placeOfLog(eventPath);
  if (writers.isBusy(key)) return { obstacle: { kind: "own_writer" } };
  return writers.run(key, async () => {
    const attempt = await tryCrossProcessEventLock(key, effects);
    if ("obstacle" in attempt) return attempt;
    try {
      return { result: await action() };
    } finally {
      await attempt.held.release().catch(() => {});
    }
  });
}

/**
 * Called before the process ends. A lock file that stayed behind would block the board until the
 * operator removes it.
 */
export function whenRecordsReleased(): Promise<void> {
  return writers.whenIdle();
}

/** The log's real path, beside which its lock lies. Refuses a log that lies outside of the board. */
export function placeOfLog(eventPath: string): string {
  return placeOnBoard(eventChainBoardRoot(eventPath), eventPath);
}

/** The leases whose holders wait for another program and write nothing meanwhile. */
const idle = new Set<EventLockLease>();

/** For work under the lock during which this process may end. */
export async function withoutWriting<Result>(
  lease: EventLockLease,
  work: () => Promise<Result>,
): Promise<Result> {
  idle.add(lease);
  try {
    return await work();
  } finally {
    idle.delete(lease);
  }
}

/**
 * Frees the locks of work that this process doesn't see to its end. It must end right after this
 * call, which is synchronous, so that no holder goes on without its lock.
 */
export function releaseIdleLocks(): void {
  for (const { lockPath, token } of idle) {
    try {
      const lease = membersOf(parseJson(readFileSync(lockPath, "utf8")));
      if (lease.leaseToken === token) unlinkSync(lockPath);
    } catch (error) {
      console.warn(`[board] the lock at ${lockPath} stays behind:`, error);
    }
  }
}

/**
 * The same key for a file or folder however it was reached, including through links. Letter case
 * matters.
 */
export function canonicalLockPath(targetPath: string): string {
  return realPathOfExistingPart(path.resolve(targetPath));
}

/**
 * If only the lock file can't be removed yet, the work still counts as done. Any other failure
 * means that two writers may have held the lock, and is thrown in place of the result.
 */
async function release(
  held: HeldEventLock,
  landed: boolean,
  { onReleaseBlocked, wrote = () => true }: EventLogLockOptions,
): Promise<void> {
  try {
    await held.release();
  } catch (error) {
    if (!(error instanceof EventLockReleaseBlockedError)) throw error;
    const saved = landed && onReleaseBlocked && wrote();
    console.warn(`[board] ${saved ? error.warning : error.message} (${error.lockPath})`);
    if (saved) onReleaseBlocked(error.warning);
  }
}

interface HeldEventLock {
  lease: EventLockLease;
  release(): Promise<void>;
}

const ACQUIRE_BUDGET_MS = 5000;
const SPIN_MS = 20;
const JUDGE_EVERY_MS = 250;

/** Logs whose abandoned temporary files were already removed by this process. */
const sweptLogs = new Set<string>();

/**
 * Waits for the lock file that other processes respect too. Never removes a lock file that it
 * didn't create.
 */
async function acquireCrossProcessEventLock(
  canonicalEventPath: string,
  purpose: LeasePurpose,
  effects: BoardEffects = realEffects,
): Promise<HeldEventLock> {
  const lockPath = lockPathOf(canonicalEventPath);
  const board = eventChainBoardRoot(canonicalEventPath);
  await requireStartedBoard(board, effects);
  await makeBoardFolder(board, path.dirname(lockPath), effects);
  await leaveOthersATurn(canonicalEventPath, effects);

  const start = effects.elapsed();
  let judgedAt = Number.NEGATIVE_INFINITY;
  let creationCode: string | undefined;
  for (;;) {
    if (!(await pathPresent(lockPath, effects))) {
      try {
        const held = await createLease(canonicalEventPath, purpose, effects);
        creationCode = undefined;
        if (held) {
          if (!sweptLogs.has(canonicalEventPath)) {
            sweptLogs.add(canonicalEventPath);
            await sweepStaleTempFiles(canonicalEventPath, effects).catch(() => {});
          }
          return held;
        }
      } catch (error) {
        const code = errorCodeOf(error);
        // On Windows, these codes also occur while the previous lock file is still being deleted.
        if (isHeldHandleCode(code)) creationCode = code;
        else if (whyUnwritable(code) !== undefined) throw unwritableRefusal(code);
        else throw error;
      }
    }
    if (effects.elapsed() - judgedAt >= JUDGE_EVERY_MS) {
      judgedAt = effects.elapsed();
      await releaseAgain(canonicalEventPath, effects);
      refuseDeadHolder(lockPath, await judgeLockFile(lockPath, effects));
    }
    if (effects.elapsed() - start >= ACQUIRE_BUDGET_MS) {
      const isHeld = creationCode === undefined || (await pathPresent(lockPath, effects));
      throw isHeld ? lockBusyRefusal(lockPath) : unwritableRefusal(creationCode ?? "");
    }
    await effects.pause(SPIN_MS);
  }
}

function lockBusyRefusal(lockPath: string): RefusalError {
  return new RefusalError(
    "EVENT_LOCK_BUSY",
    `event append lock is busy at ${lockPath}; refusing to race another writer`,
  );
}

/** Nobody holds the lock, but the disk refuses its file. */
function unwritableRefusal(code: string): RefusalError {
  const why = whyUnwritable(code) ?? code;
  return new RefusalError("EVENT_LOCK_BUSY", `the board's record can't be written: ${why}`, code);
}

/**
 * Refuses immediately when the lock's owner is certainly gone, since waiting wouldn't help. It
 * still waits when the lock file doesn't say on which computer it was made, or when another process
 * now has the owner's process id.
 */
function refuseDeadHolder(lockPath: string, judged: LockJudgement): void {
  if (judged.kind === "absent" || judged.verdict !== "dead") return;
  const { holder, reason } = judged;
  if (reason === "predates_boot_pid_running") return;
  const unreadable = reason === "unreadable_predates_boot";
  if (!unreadable && !fastPathEligible(holder)) return;
  throw new EventLockWedgedError(lockPath, holder.pid, holder.acquiredAt, unreadable);
}

/**
 * An attempt that doesn't wait. The obstacle is observed together with the refusal; a later look
 * could find that the owner has finished normally.
 */
async function tryCrossProcessEventLock(
  canonicalEventPath: string,
  effects: BoardEffects,
): Promise<{ held: HeldEventLock } | { obstacle: LockObstacle }> {
  const lockPath = lockPathOf(canonicalEventPath);
  await releaseAgain(canonicalEventPath, effects);
  if (!(await pathPresent(lockPath, effects))) {
    try {
      const held = await createLease(canonicalEventPath, "event-write", effects);
      if (held) return { held };
    } catch {
      return { obstacle: { kind: "io_error" } };
    }
  }
  return { obstacle: await judgeLockFile(lockPath, effects) };
}

export function lockPathOf(canonicalEventPath: string): string {
  return `${canonicalEventPath}.append.lock`;
}

/** Null when another writer created its lock file first. */
async function createLease(
  canonicalEventPath: string,
  purpose: LeasePurpose,
  effects: BoardEffects,
): Promise<HeldEventLock | null> {
  const lockPath = lockPathOf(canonicalEventPath);
  const token = newLeaseToken();
  if (!(await createWholeFile(lockPath, leaseText(purpose, token, effects), { effects }))) {
    return null;
  }
  noteTaken(canonicalEventPath, effects);
  const lease = { token, lockPath, purpose };
  return {
    lease,
    async release() {
      missed.add(lease);
      if (await releaseLease(lockPath, purpose, token, effects)) missed.delete(lease);
      noteFreed(canonicalEventPath, effects);
    },
  };
}

/** The leases that this process released without removing their files. */
const missed = new Set<EventLockLease>();

/**
 * If the board's disk was away when a lock was released, its file is there again with the disk. If
 * the board's folder was renamed, the file moved along. It names this living process, so nobody
 * else would ever remove it.
 */
async function releaseAgain(canonicalEventPath: string, effects: BoardEffects): Promise<void> {
  const lockPath = lockPathOf(canonicalEventPath);
  for (const lease of missed) {
    // Fails if the lock is somebody else's.
    const removed = await releaseLease(lockPath, lease.purpose, lease.token, effects).catch(
      () => false,
    );
    if (removed) missed.delete(lease);
  }
}

export function newLeaseToken(): string {
  return randomBytes(32).toString("hex");
}

/** The content of the lock file. All programs that write to the board share this format. */
export function leaseText(
  purpose: LeasePurpose,
  leaseToken: string,
  effects: BoardEffects,
): string {
  const lease = {
    version: 1,
    pid: process.pid,
    acquiredAt: new Date(effects.now()).toISOString(),
    host: effects.hostName(),
    platform: effects.platform,
    leaseVersion: 1,
    leasePurpose: purpose,
    leaseToken,
  };
  return `${JSON.stringify(lease)}\n`;
}

/**
 * Other processes check every 20 ms, so a lock that is taken again within this time was hardly free
 * for them.
 */
const BACK_TO_BACK_MS = 25;
const LONGEST_STREAK_MS = 500;
const FREE_TURN_MS = 30;

/**
 * For each lock: since when this process has taken it again and again, and when it last released
 * it.
 */
const streaks = new Map<string, { since: number; freedAt: number }>();

/**
 * Processes don't queue for the lock file, so a busy process would keep others from ever getting
 * it.
 */
async function leaveOthersATurn(key: string, effects: BoardEffects): Promise<void> {
  const streak = streaks.get(key);
  const now = effects.elapsed();
  if (!streak || now - streak.freedAt >= BACK_TO_BACK_MS) return;
  if (now - streak.since >= LONGEST_STREAK_MS) await effects.pause(FREE_TURN_MS);
}

function noteTaken(key: string, effects: BoardEffects): void {
  const last = streaks.get(key);
  const now = effects.elapsed();
  const backToBack = last && now - last.freedAt < BACK_TO_BACK_MS;
  streaks.set(key, { since: backToBack ? last.since : now, freedAt: now });
}

function noteFreed(key: string, effects: BoardEffects): void {
  const streak = streaks.get(key);
  if (streak) streak.freedAt = effects.elapsed();
}
