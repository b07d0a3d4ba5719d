/*
 * Builds the messages for when a board's project timeline, tasks or task files can't be read. Each
 * says that nothing was changed, and the first two also say whether older rows are still listed.
 * For a single error, `causeOf` adds the reason and the action; a list of files puts one line per
 * file into the details instead.
 */
import { QUEUE_TRUNCATED } from "../../common/board/packet/queueScan.js";
import type { ScanError } from "../board/boardState.js";
import { errorWhyText } from "../board/boardStatus.js";
import { type UserMessage, userMessage } from "../lib/userMessage.js";

/** Explains why rows are missing from the list of records, or outdated. */

export function projectProblem(error: string, hasRows: boolean): UserMessage {
  return userMessage({
    headline: "Couldn't read this board's project timeline",
    changed: `Nothing was changed. Your latest project's rows ${hasRows ? "below may be out of date" : "are not listed below"}`,
    ...causeOf(error),
  });
}

export function taskRowsProblem(error: string, hasRows: boolean): UserMessage {
  return userMessage({
    headline: "Couldn't list this board's tasks",
    changed: `Your tasks were not changed. ${hasRows ? "The task rows below may be out of date" : "They are not listed below"}`,
    ...causeOf(error),
  });
}

function causeOf(error: string) {
  return { why: errorWhyText(error), action: TRY_AGAIN, details: error };
}

/**
 * Declared below its first use, which works as long as no function here is called before the
 * module has loaded.
 */
const TRY_AGAIN = "Try again";

export function taskFilesProblem(files: readonly ScanError[]): UserMessage {
  // The singular is for exactly one real file. An entry named `QUEUE_TRUNCATED` isn't one, so even
  // alone it gets the plural headline.
  const isOne = files.length === 1 && files[0]?.filename !== QUEUE_TRUNCATED;
  return userMessage({
    headline: isOne ? "A task file couldn't be read" : "Some task files couldn't be read",
    changed: "Your tasks were not changed. Tasks whose files couldn't be read are not listed below",
    action: TRY_AGAIN,
    details: files.map(({ filename, message }) => `${filename}: ${message}`).join("\n"),
  });
}
