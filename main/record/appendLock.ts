import { randomBytes } from "node:crypto";
import path from "node:path";
import { createKeyedQueue } from "../../common/lib/keyedQueue.js";
import { RefusalError } from "../../common/lib/refusals.js";
import { errorCodeOf, isHeldHandleCode } from "../platform/heldFiles.js";
import { realPathOfExistingPart } from "../platform/paths.js";
import { createWholeFile, pathPresent } from "../platform/wholeFiles.js";
import { assertBoardPathSafe, requireStartedBoard } from "./boardPathSafety.js";
import { eventChainBoardRoot } from "./boardPlaces.js";
import { type BoardEffects, realEffects } from "./effects.js";
import { EventLockReleaseBlockedError, EventLockWedgedError } from "./errors.js";
import { releaseLease } from "./leaseRelease.js";
import { fastPathEligible, judgeLockFile, type LockJudgement } from "./lockHolder.js";
import { sweepStaleTempFiles } from "./tempFileSweep.js";

type LeasePurpose = "event-write" | "lane-verb" | "promotion" | "clear";

/** What a locked action is given. */
export interface EventLockLease {
  readonly token: string;
  readonly lockPath: string;
  readonly purpose: LeasePurpose;
}

export interface EventLogLockOptions {
  /** Default: `event-write`. */
  purpose?: LeasePurpose;
  /** Gets the "Saved, but …" warning when the work landed but the lock's file couldn't go yet. */
  onReleaseBlocked?: (warning: string) => void;
  /** Whether the action wrote anything. Default: it did. */
  wrote?: () => boolean;
  effects?: BoardEffects;
}

/** For a promotion's git processes: the token of the lease that covers them. */
export const EVENT_LOCK_LEASE_ENV = "CORVANE_EVENT_LOCK_LEASE";

/** This process's writers take turns here, without touching the disk. */
const writers = createKeyedQueue();

/**
 * Runs the action while no other writer, of this process or another, holds the board's record.
 * Not re-entrant: inside, append with `assumeLocked`.
 */
export async function withEventLogLock<Result>(
  eventPath: string,
  action: (lease: EventLockLease) => Promise<Result>,
  options: EventLogLockOptions = {},
): Promise<Result> {
  const { purpose = "event-write", effects = realEffects } = options;
  assertBoardPathSafe(path.dirname(path.dirname(eventPath)));
  const key = canonicalLockPath(eventPath);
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

/** Whether a writer of this process holds or awaits the lock. */
export function isEventLogLocked(eventPath: string): boolean {
  return writers.isBusy(canonicalLockPath(eventPath));
}

/** One key for a file or folder, however it was reached. Letter case is never folded. */
export function canonicalLockPath(targetPath: string): string {
  return realPathOfExistingPart(path.resolve(targetPath));
}

/**
 * The work stands when only the lock's file can't be removed yet. Every other failure means that
 * two writers may have held the lock, and takes the place of the work's own answer.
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

/** Logs whose abandoned temporary files this process has swept. */
const sweptLogs = new Set<string>();

/** Waits for the cross-process lease. Never removes a lease that it didn't make. */
async function acquireCrossProcessEventLock(
  canonicalEventPath: string,
  purpose: LeasePurpose,
  effects: BoardEffects = realEffects,
): Promise<HeldEventLock> {
  const lockPath = lockPathOf(canonicalEventPath);
  await requireStartedBoard(eventChainBoardRoot(canonicalEventPath), effects);
  await effects.files.mkdir(path.dirname(lockPath), { recursive: true });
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
        // Windows gives these codes while the previous lease is still being deleted.
        if (!isHeldHandleCode(errorCodeOf(error))) throw error;
        creationCode = errorCodeOf(error);
      }
    }
    if (effects.elapsed() - judgedAt >= JUDGE_EVERY_MS) {
      judgedAt = effects.elapsed();
      refuseDeadHolder(lockPath, await judgeLockFile(lockPath, effects));
    }
    if (effects.elapsed() - start >= ACQUIRE_BUDGET_MS) {
      const isHeld = creationCode === undefined || (await pathPresent(lockPath, effects));
      throw lockBusyRefusal(lockPath, isHeld ? undefined : creationCode);
    }
    await effects.pause(SPIN_MS);
  }
}

/** `creationCode`: nobody holds the lock, the disk refuses to make it. */
function lockBusyRefusal(lockPath: string, creationCode: string | undefined): RefusalError {
  const why = creationCode && ` (the lock file could not be created: ${creationCode})`;
  return new RefusalError(
    "EVENT_LOCK_BUSY",
    `event append lock is busy at ${lockPath}${why ?? ""}; refusing to race another writer`,
    creationCode,
  );
}

/**
 * Refuses at once where waiting is pointless. A dead holder whose lease doesn't say where it comes
 * from gets the full wait, and so does one whose number a running process has.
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
 * The answer of an attempt that never waits. The observation was made at the moment of refusal;
 * a later look could find the path empty because the holder finished normally.
 */
export type LockAttempt =
  { held: HeldEventLock } | { held: null; observed: LockJudgement | { kind: "io_error" } };

export async function tryAcquireCrossProcessEventLock(
  canonicalEventPath: string,
  effects: BoardEffects = realEffects,
): Promise<LockAttempt> {
  const lockPath = lockPathOf(canonicalEventPath);
  if (!(await pathPresent(lockPath, effects))) {
    try {
      const held = await createLease(canonicalEventPath, "event-write", effects);
      if (held) return { held };
    } catch {
      return { held: null, observed: { kind: "io_error" } };
    }
  }
  return { held: null, observed: await judgeLockFile(lockPath, effects) };
}

export function lockPathOf(canonicalEventPath: string): string {
  return `${canonicalEventPath}.append.lock`;
}

/** null: another writer made its lease first. */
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
  return {
    lease: { token, lockPath, purpose },
    async release() {
      await releaseLease(lockPath, purpose, token, effects);
      noteFreed(canonicalEventPath, effects);
    },
  };
}

export function newLeaseToken(): string {
  return randomBytes(32).toString("hex");
}

/** The lock file's content. Every program that writes the board reads and writes this form. */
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

/** A lease taken again this soon was hardly free for a process that looks every 20 ms. */
const BACK_TO_BACK_MS = 25;
const LONGEST_STREAK_MS = 500;
const FREE_TURN_MS = 30;

/** Since when this process has taken each lease back to back, and when it last let go. */
const streaks = new Map<string, { since: number; freedAt: number }>();

/** Processes don't queue for the lease, so a busy one would starve the others. */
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
