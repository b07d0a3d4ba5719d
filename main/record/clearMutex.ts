/*
 * Takes the lock file that lets one process at a time clear a board's append lock. An existing
 * file is judged first, and either stops the Clear, asks for a confirmation or is moved away. Then
 * a new lease with a fresh token is created and read back, and the token goes to the caller, who
 * needs it for the release. Refusals are returned as values with a message for the operator.
 */
import { randomBytes } from "node:crypto";
import { isJsonObject, parseJson } from "../../common/lib/json.js";
import { errorCodeOf } from "../platform/heldFiles.js";
import { createWholeFile, removeQuietly } from "../platform/wholeFiles.js";
import { leaseText, newLeaseToken } from "./appendLock.js";
import type { BoardEffects } from "./effects.js";
import { judgeLockFile, type LockReason, restsOnClock } from "./staleLock.js";

/**
 * Ensures that only one process at a time clears a board's append lock. Clearing can't hold that
 * lock itself, so it has a lock file of its own.
 */
type ClearMutex =
  { ok: true; token: string } | { ok: false; reason: string; needsConfirmation?: true };

/**
 * Has no `needsConfirmation`, because the other Clear has only just begun and confirming wouldn't
 * help.
 */
const TAKEN_FIRST: ClearMutex = {
  ok: false,
  reason: "another Clear took this board's Clear lock first; check the board again in a moment.",
};

/**
 * Takes this lock, also from a process that ended without releasing it, but never from an active
 * one.
 */
export async function takeClearMutex(
  mutexPath: string,
  confirmed: boolean,
  effects: BoardEffects,
): Promise<ClearMutex> {
  const judged = await judgeLockFile(mutexPath, effects);
  if (judged.kind === "judged") {
    const { verdict, reason, holder } = judged;
    const message = clearMutexMessage(reason, holder.pid);
    if (verdict === "alive") return { ok: false, reason: message };
    // Unlike the append lock, a Clear lock with an unknown holder can be taken over by
    // confirmation. An empty file written a moment ago is such a case. A pid found dead needs no
    // confirmation.
    const confirmable = verdict === "unknown" || restsOnClock(reason);
    const refusal: ClearMutex = {
      ok: false,
      reason: message,
      ...(confirmable && { needsConfirmation: true }),
    };
    if (confirmable && !confirmed) return refusal;
    const before = await effects.files.readFile(mutexPath).catch(() => null);
    if (!(await removeStaleClearMutex(mutexPath, before, effects))) return refusal;
  }

  const token = newLeaseToken();
  const created = await createWholeFile(mutexPath, leaseText("clear", token, effects), {
    effects,
  }).catch(() => false);
  if (!created) return TAKEN_FIRST;
  // Another Clear that judged the older file may have moved this new one aside, so creating it
  // isn't proof enough. The token is compared as well as the pid, because the pid alone can't tell
  // two attempts of one process apart.
  const mutex = parseJson(await effects.files.readFile(mutexPath, "utf8").catch(() => ""));
  const isOwn = isJsonObject(mutex) && mutex.pid === process.pid && mutex.leaseToken === token;
  return isOwn ? { ok: true, token } : TAKEN_FIRST;
}

/**
 * Removes an abandoned lock file, unless it has changed since it was judged. Returns whether the
 * path is free.
 */
async function removeStaleClearMutex(
  mutexPath: string,
  before: Buffer | null,
  effects: BoardEffects,
): Promise<boolean> {
  const aside = `${mutexPath}.stale-${process.pid}-${randomBytes(4).toString("hex")}`;
  let raw: Buffer;
  try {
    raw = await effects.files.readFile(mutexPath);
    if (before && !raw.equals(before)) return false;
    await effects.files.rename(mutexPath, aside);
  } catch (error) {
    // ENOENT means that the file is already gone, so the path is free. After any other error it
    // may still be in the way.
    return errorCodeOf(error) === "ENOENT";
  }
  // A new Clear may have put its own file there between the read and the rename. Only a file with
  // the same bytes as before is deleted.
  const moved = await effects.files.readFile(aside).catch(() => null);
  if (moved?.equals(raw)) {
    await removeQuietly(aside, effects);
    return true;
  }
  try {
    // `link` doesn't overwrite a file that appeared meanwhile, and the moved copy is deleted only
    // after the link exists.
    await effects.files.link(aside, mutexPath);
    await effects.files.unlink(aside);
  } catch {
    // The renamed file stays as evidence.
  }
  // Also false when the file was put back, since the path is then taken again and the caller must
  // refuse.
  return false;
}

/**
 * Left out of the message for a running Clear, which can't be taken over.
 */
const TAKE_OVER = " If no Clear is running, confirm to take it over.";

function clearMutexMessage(reason: LockReason, pid: number | undefined): string {
  const named = pid ?? "?";
  switch (reason) {
    case "probe_alive":
      return `another Clear is running on this board right now (pid ${named}); check the board again in a moment.`;
    case "foreign_host":
    case "foreign_platform":
      return `the Clear lock file was written on another computer, so it can't be judged here.${TAKE_OVER}`;
    case "read_error":
      return `the Clear lock file is in the way and can't be opened right now (permissions or another program).${TAKE_OVER}`;
    case "unreadable":
    case "unreadable_predates_boot":
      return `the Clear lock file can't be read, so the Clear that left it can't be named.${TAKE_OVER}`;
    case "predates_boot_pid_running":
      return `the Clear lock file names a running process (pid ${named}) but is stamped from before this computer started, so it may be a reused number.${TAKE_OVER}`;
    case "no_pid":
      return `the Clear lock file names no process.${TAKE_OVER}`;
    case "probe_dead":
    case "predates_boot":
      return `a Clear lock file is in the way.${TAKE_OVER}`;
  }
}
