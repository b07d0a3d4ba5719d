/*
 * Turns the outcome of the latest reads into a short status line and into messages for the user.
 * `boardStatusLine` joins the facts that apply and leaves the failures to `boardReadProblems`,
 * which can also be called alone. Messages about a failed read or write go through `readProblem`,
 * which shows the bare reason and keeps the raw text as details. Nothing is stored here, so the
 * same input and time give the same result.
 */
import type { EventChainStatus } from "../../common/board/opsSnapshot.js";
import { QUEUE_TRUNCATED } from "../../common/board/packet/queueScan.js";
import { cleanIpcError } from "../lib/errorTexts.js";
import { countNoun } from "../lib/shortTexts.js";
import { type UserMessage, userMessage } from "../lib/userMessage.js";
import type { ScanError } from "./boardState.js";
import { eventChainTexts } from "./eventChainProblem.js";

/** One line about the open board, and a message for each read that failed. */

interface BoardStatusInput extends BoardReads {
  folderPath: string | null;
  packetCount: number;
  unparseableCount: number;
  /**
   * May include the `QUEUE_TRUNCATED` entry, which stands for tasks left out and not for a file
   * that failed.
   */
  scanErrors: readonly ScanError[];
  lastScannedAt: Date | null;
  /** The page shows the failed scan itself. */
  scanFailureShownInBody?: boolean;
}

interface BoardReads {
  error: string | null;
  opsError: string | null;
  /**
   * Matters in two cases: "unreadable" gets a message if `opsError` is null, and "broken" changes
   * the message for `notTakenIn`.
   */
  eventChain?: EventChainStatus | undefined;
  /** Why the board can't be written. */
  notTakenIn?: string | undefined;
}

/** What the scan says when it left out the oldest tasks. */
export function leftOutTasks(scanErrors: readonly ScanError[]): string | undefined {
  return scanErrors.find(({ filename }) => filename === QUEUE_TRUNCATED)?.message;
}

export function boardStatusLine(
  board: BoardStatusInput,
  nowMs = Date.now(),
): { line: string | null; problems: UserMessage[] } {
  const { folderPath, packetCount, unparseableCount, scanErrors, error } = board;
  const unread = scanErrors.filter(({ filename }) => filename !== QUEUE_TRUNCATED).length;
  // Without a folder there is nothing to report on, so even a failed read gives no message here.
  if (folderPath === null) return { line: null, problems: [] };
  // Parts that don't apply are false or null and are dropped when the line is joined. "queue is
  // empty" needs a scan without error, because after a failed one a count of 0 proves nothing.
  const parts = [
    folderPath,
    countNoun(packetCount, "task"),
    unparseableCount > 0 && `${unparseableCount} unparseable`,
    unread > 0 && countNoun(unread, "read error"),
    packetCount === 0 && error === null && "queue is empty",
    board.lastScannedAt && scanAge(nowMs - board.lastScannedAt.getTime()),
  ];
  // Only the copy for the messages loses its error. The line above was built with it, so it
  // doesn't call the queue empty.
  return {
    line: parts.filter(Boolean).join(" · "),
    problems: boardReadProblems(board.scanFailureShownInBody ? { ...board, error: null } : board),
  };
}

/** False for an old scan, because then a message explains why. */
function scanAge(ms: number): string | false {
  // A clock that was set back would give a negative age, which is shown as 0s.
  const seconds = Math.max(0, Math.round(ms / 1000));
  if (seconds < 90) return `scanned ${seconds}s ago`;
  // From 90 s on this gives at least 2, as 90 / 60 = 1.5 rounds up, so "1m" never appears. The age
  // disappears once the minutes round to 90, which is at 5,370 s.
  const minutes = Math.round(seconds / 60);
  return minutes < 90 && `scanned ${minutes}m ago`;
}

/**
 * Has no full stop, because the texts below put one after it when they add a sentence.
 */
const RECORD_UNCHANGED = "Nothing already on the record was changed";

/**
 * Gives at most three messages, in this order: the tasks, the log or its chain, and writing. The
 * first two don't exclude each other.
 */
export function boardReadProblems(reads: BoardReads): UserMessage[] {
  const { error, opsError, eventChain, notTakenIn } = reads;
  const problems: UserMessage[] = [];
  if (error !== null) {
    problems.push(boardReadErrorMessage(error));
  }
  // A log that couldn't be read explains an unreadable chain as well, so the chain is looked at
  // only if the log was read.
  if (opsError !== null) {
    problems.push(
      readProblem(opsError, {
        headline: "Couldn't read the board's event log",
        changed: `${RECORD_UNCHANGED}. What the log records about your tasks may be missing below until it reads`,
      }),
    );
  } else if (eventChain?.status === "unreadable") {
    problems.push(recordUnreadableMessage(eventChain.reason));
  }
  // A broken record is the more exact explanation, so it replaces the general message and leaves
  // out the text of `notTakenIn`.
  if (notTakenIn !== undefined && eventChain?.status === "broken") {
    problems.push(
      userMessage({
        headline: "New returns wait",
        changed: `${RECORD_UNCHANGED}. They are taken in once the board's record verifies again`,
      }),
    );
  } else if (notTakenIn !== undefined) {
    problems.push(
      readProblem(notTakenIn, {
        headline: "This board can be read, but not written",
        changed: `${RECORD_UNCHANGED}. What agents return meanwhile is taken in once it can be written`,
      }),
    );
  }
  return problems;
}

const READ_FAILURES = {
  tasks: {
    headline: "Couldn't read your tasks",
    changed: "Your tasks were not changed. What you see below may be out of date",
  },
  status: {
    headline: "Couldn't read the latest task status",
    changed: `Your tasks loaded, but pauses and task controls can't be shown until this reads. ${RECORD_UNCHANGED}`,
  },
} as const;

export function boardReadErrorMessage(
  error: string,
  source: "tasks" | "status" | "chain" = "tasks",
): UserMessage {
  // "chain" has no entry in `READ_FAILURES`, since its texts are shared with other pages through
  // `eventChainTexts`.
  return source === "chain"
    ? recordUnreadableMessage(error)
    : readProblem(error, READ_FAILURES[source]);
}

function recordUnreadableMessage(reason: string): UserMessage {
  const { headline, changed } = eventChainTexts.unreadable;
  return readProblem(reason, { headline, changed: `${RECORD_UNCHANGED}. ${changed}` });
}

function readProblem(
  failure: string,
  texts: Pick<UserMessage, "headline" | "changed">,
): UserMessage {
  const why = errorWhyText(failure);
  return userMessage({ ...texts, why, action: "Try again", details: failure });
}

/** Only the reason, starting with a capital letter if it begins with an ordinary word. */
export function errorWhyText(text: string): string {
  // `cleanIpcError` must run first: the pattern finds `Error:` only at the very start.
  const reason = cleanIpcError(text).replace(/^Error:\s+/, "");
  // The word must be all lower case and be followed by a space, an apostrophe or a comma. "can't
  // open" becomes "Can't open", while "a.md is missing" keeps the spelling of its file name.
  return /^[a-z]+[\s'’,]/.test(reason) ? reason.charAt(0).toUpperCase() + reason.slice(1) : reason;
}
