/*
 * Puts the verdict on a board's record into words: a short result for a button, a result for usage
 * statistics, and two messages for when the log can't be checked. The functions choose by the
 * verdict's `kind` and change nothing. The wording for an unrecorded verdict comes from
 * `eventChainTexts`, which the Record page's figures use too, so both places say the same.
 */
import type { EventChainCheck } from "../../common/board/boardRecord.js";
import type { RecordVerdict } from "../../common/board/recordVerdict.js";
import { eventChainTexts } from "../board/eventChainProblem.js";

/** A short text, for a button that shows its own result. */
export function chainCheckOutcomeText(outcome: RecordVerdict): string {
  switch (outcome.kind) {
    case "valid":
      return `✓ ${outcome.checked} ${outcome.checked === 1 ? "event" : "events"} intact`;
    case "nothing":
      return "no chained entries to check";
    case "unanchored":
      return "end-marker does not match — entries checked out";
    case "cut-off":
      return "the last write was cut off";
    case "missing":
      return "entries are missing";
    case "unrecorded":
      return eventChainTexts.unrecordedReadout;
    case "broken":
      return `✗ chain broken at line ${(outcome.brokenAt ?? 0) + 1}`;
  }
}

/** The result for usage statistics. Undefined if the check neither passed nor failed. */
export function chainCheckAnalyticsResult(
  outcome: RecordVerdict,
  { checked }: Pick<EventChainCheck, "checked">,
): { result: "passed" | "failed" | "empty"; records: number } | undefined {
  // The kinds unanchored, cut-off, missing and unrecorded end in undefined, so a caller must cope
  // with having no result to report.
  if (outcome.kind === "valid") return { result: "passed", records: checked };
  if (outcome.kind === "broken") return { result: "failed", records: checked };
  return outcome.kind === "nothing" ? { result: "empty", records: 0 } : undefined;
}

export const bridgeLogVerifyTexts = {
  needsBoard:
    "Checking this log needs the installed Ostrand app with a board open. Open a board, then try again.",
  unreadable:
    "Couldn't read this board's log, so nothing was checked. Make sure the board folder is still available, then try again.",
} as const;
