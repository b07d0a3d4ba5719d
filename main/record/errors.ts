import { SAVED_PREFIX } from "../../common/board/recognisedTexts.js";

export interface SyncRootMatch {
  provider: "OneDrive" | "Dropbox" | "Google Drive" | "iCloud Drive" | "Box";
  rootPath: string;
  /** The path that matched: as written, or with links resolved. */
  boardPath: string;
  source: "environment" | "path-pattern" | "resolved-path-pattern";
}

export class SyncRootedBoardError extends Error {
  override readonly name = "SyncRootedBoardError";
  readonly code = "SYNC_ROOTED_BOARD";

  constructor(readonly match: SyncRootMatch) {
    super(
      `Ostrand refuses sync-rooted board path "${match.boardPath}" inside the ${match.provider} root "${match.rootPath}". This board is on a synced folder; a second machine can silently fork or corrupt the chain because the local lock protects only one filesystem. Choose a local folder that is not replicated by a desktop sync client.`,
    );
  }
}

export class BoardFolderMissingError extends Error {
  override readonly name = "BoardFolderMissingError";
  readonly code = "BOARD_FOLDER_MISSING";

  constructor(
    readonly boardFolderPath: string,
    found: "nothing" | "no-folder" = "nothing",
  ) {
    super(
      found === "nothing"
        ? `the board folder ${boardFolderPath} doesn't exist; nothing was created`
        : `the board path ${boardFolderPath} isn't a folder; nothing was created`,
    );
  }
}

export class BoardFolderNotABoardError extends Error {
  override readonly name = "BoardFolderNotABoardError";
  readonly code = "BOARD_FOLDER_NOT_A_BOARD";

  constructor(readonly boardFolderPath: string) {
    super(
      `The folder ${boardFolderPath} isn't a board any more: it has no task queue and no record folder, so nothing was read and nothing was created. If you moved the board, choose its new folder; choosing this folder again starts a new board in it.`,
    );
  }
}

/** Has no `code`, so that nobody takes it for an error of the disk. */
export class BoardLinkError extends Error {
  override readonly name = "BoardLinkError";

  constructor(
    readonly link: string,
    /** Undefined for a link to nothing. */
    target: string | undefined,
  ) {
    const where = target === undefined ? "to nothing" : `out of the board, to ${target}`;
    super(
      `${link} is a link that leads ${where}, so nothing was changed there. Delete the link, or put what it stands for in its place. Then try again.`,
    );
  }
}

/** A crash left the log unfinished, and the operator can repair it. */
export class EventLogCrashLeftoversError extends Error {
  override readonly name = "EventLogCrashLeftoversError";
  readonly code = "EVENT_LOG_CRASH_LEFTOVERS";

  constructor(
    readonly eventPath: string,
    detail: string,
  ) {
    super(
      `the board's event log was left unfinished, by a crash or by a write that was stopped part-way (${detail}); refusing to append until it is repaired — Repair on My work, Agent runs or the Board sets any partial record aside and records the repair (${eventPath})`,
    );
  }
}

const EVENT_LOG_MISSING_TEXT =
  "the board's record (.tavrin/events.jsonl) is missing but its head records say it had records; nothing was written. Restore it from a backup; if you removed it on purpose to start over, also move these three files out of the board folder: .tavrin/events.head.json, .corvane-events.head.json and .corvane-events.era.json.";

/** The record isn't where it was a moment ago, because its disk was away or somebody removed it. */
export const RECORD_AWAY_TEXT =
  "the board's record was away for a moment or has been removed, so nothing was added to it. Try again when its disk is there. To begin a new record in this folder, choose the folder again.";

/** What the operator can do when an entry differs from what was written. */
export const RECORD_DAMAGED_ADVICE =
  "Verify chain on the Record page says where it breaks. Restore the board's folder from a backup, or go on with a new board.";
/** The same when all entries verify, but the files that show where the record ends don't. */
export const END_UNCONFIRMED_ADVICE =
  "Try again first, because another program may have one of its files open. If that doesn't help, restore the board's folder from a backup, or go on with a new board.";

export class EventLogMissingError extends Error {
  override readonly name = "EventLogMissingError";
  readonly code = "EVENT_LOG_MISSING";

  constructor() {
    super(EVENT_LOG_MISSING_TEXT);
  }
}

export class EventChainEraMarkerUnreadableError extends Error {
  override readonly name = "EventChainEraMarkerUnreadableError";

  constructor(
    /**
     * The file system's own error code, so that this error is handled like other disk errors after
     * a write.
     */
    readonly code: string,
    readonly markerPath: string,
  ) {
    super(
      `the board's era marker couldn't be read: another program had it open (${code}) (${markerPath})`,
    );
  }
}

/** The process that holds the append lock is certainly gone. The operator has to clear the lock. */
export class EventLockWedgedError extends Error {
  override readonly name = "EventLockWedgedError";
  readonly code = "EVENT_LOCK_WEDGED";

  constructor(
    readonly lockPath: string,
    readonly holderPid: number | undefined,
    readonly acquiredAt: string | undefined,
    readonly unreadableLease = false,
  ) {
    super(
      unreadableLease
        ? `the board's event log is locked by a lock file that can't be read and was last written before this computer started, so nothing running now can hold it; nothing can be recorded until it is cleared — the Clear control (it asks you to confirm) is on My work, Agent runs and the Board (${lockPath})`
        : `the board's event log is locked by a process that is no longer running (pid ${holderPid ?? "unknown"}${acquiredAt ? `, since ${acquiredAt}` : ""}); nothing can be recorded until the stale lock is cleared — the Clear control is on My work, Agent runs and the Board (${lockPath})`,
    );
  }
}

function lockReleaseBlockedText(code: string): string {
  return `another program (often antivirus or backup software) still had the board's lock file open (${code}), so it couldn't be removed yet. It is retried in the background for up to 10 minutes while this program stays open. If the board then says it is busy or asks you to clear its lock, use Clear stale lock.`;
}

/** The work is done, but the lock file couldn't be removed yet. */
export class EventLockReleaseBlockedError extends Error {
  override readonly name = "EventLockReleaseBlockedError";
  readonly code = "EVENT_LOCK_RELEASE_BLOCKED";
  /** The warning to show with the result. */
  readonly warning: string;

  constructor(
    readonly lockPath: string,
    readonly handleCode: string,
  ) {
    const text = lockReleaseBlockedText(handleCode);
    super(text.charAt(0).toUpperCase() + text.slice(1));
    this.warning = SAVED_PREFIX + text;
  }
}

/** Two writers may have held the lock at the same time. */
export class LeaseNotPutBackError extends Error {
  override readonly name = "LeaseNotPutBackError";
  readonly code = "LEASE_NOT_PUT_BACK";

  constructor(
    readonly lockPath: string,
    /** Where the other writer's lock file is now. */
    readonly aside: string,
    /** Why it couldn't be put back. Absent when another writer had taken the lock meanwhile. */
    readonly freeCode?: string,
    readonly recordChanged = false,
  ) {
    super(leaseNotPutBackText(lockPath, aside, freeCode, recordChanged));
  }
}

function leaseNotPutBackText(
  lockPath: string,
  aside: string,
  freeCode: string | undefined,
  recordChanged: boolean,
): string {
  const start = `event append lock at ${lockPath} changed hands while it was being released`;
  const end = "Stop your agents and check the board before writing again.";
  if (recordChanged) {
    return `${start}. The other writer's lease was put back, but the board's record changed in the moment it was out, so another writer may have written alongside it. Nothing was deleted. ${end}`;
  }
  if (freeCode === undefined) {
    return `${start}, and the other writer's lease could not be put back because another writer took the lock at that moment. Nothing was deleted: the other lease was moved to ${aside}. ${end}`;
  }
  return `${start}, and the other writer's lease could not be put back (${freeCode}); the lock is now free while that writer may still be writing. Nothing was deleted: it is at ${aside}. ${end}`;
}
