import path from "node:path";
import { realPathOfExistingPart } from "../platform/paths.js";
import type { BoardEffects } from "./effects.js";

export type LeasePurpose = "event-write" | "lane-verb" | "promotion" | "clear";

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

/**
 * Runs the action while no other writer, of this process or another, holds the board's record.
 * Not re-entrant: inside, append with `assumeLocked`.
 */
export async function withEventLogLock<Result>(
  _eventPath: string,
  _action: (lease: EventLockLease) => Promise<Result>,
  _options: EventLogLockOptions = {},
): Promise<Result> {
  throw new Error("Not built yet.");
}

/** One key for a file or folder, however it was reached. Letter case is never folded. */
export function canonicalLockPath(targetPath: string): string {
  return realPathOfExistingPart(path.resolve(targetPath));
}
