import { constants } from "node:fs";
import { JOIN_PREFIX, SAVED_PREFIX } from "../../common/board/recognisedTexts.js";
import { writeAllToHandle } from "../platform/wholeFiles.js";
import { placeOnBoard } from "./boardPathSafety.js";
import { eventChainBoardRoot } from "./boardPlaces.js";
import { type BoardEffects, realEffects } from "./effects.js";
import { EventLogCrashLeftoversError, RECORD_AWAY_TEXT } from "./errors.js";

/**
 * Appends one line to the log and flushes it to disk. Refuses when the last line has no line end,
 * because the two lines would merge and become unreadable. The caller holds the append lock.
 *
 * `sizeAsRead` is how much the log held when the line was made to follow it. If that has changed,
 * the board's disk went away or came back meanwhile, and the line doesn't belong to this file.
 */
export async function appendDurableLine(
  eventPath: string,
  line: string,
  sizeAsRead: number,
  effects = realEffects,
): Promise<void> {
  const bytes = Buffer.from(line.endsWith("\n") ? line : `${line}\n`);
  const log = placeOnBoard(eventChainBoardRoot(eventPath), eventPath);
  const handle = await effects.files.open(log, sizeAsRead > 0 ? APPEND_TO_EXISTING : "a");
  try {
    const { size } = await handle.stat();
    if (size > 0 && (await byteAt(eventPath, size - 1, effects)) !== LINE_FEED) {
      throw new EventLogCrashLeftoversError(eventPath, "the last record was never finished");
    }
    if (size !== sizeAsRead) throw new Error(RECORD_AWAY_TEXT);
    await writeAllToHandle(handle, bytes);
    await handle.datasync();
  } finally {
    await handle.close();
  }
}

/** Like "a", but never creates the file. */
const APPEND_TO_EXISTING = constants.O_WRONLY | constants.O_APPEND;

const LINE_FEED = 0x0a;

async function byteAt(
  file: string,
  position: number,
  effects: BoardEffects,
): Promise<number | undefined> {
  const handle = await effects.files.open(file, "r");
  try {
    const { buffer, bytesRead } = await handle.read(Buffer.alloc(1), 0, 1, position);
    return bytesRead === 1 ? buffer[0] : undefined;
  } finally {
    await handle.close();
  }
}

/**
 * Joins warnings about a successful write into one text. Only the first keeps its "Saved, but ".
 */
export function joinWarnings(...warnings: (string | null | undefined)[]): string | undefined {
  const given = warnings.filter((warning) => typeof warning === "string" && warning !== "");
  if (given.length === 0) return undefined;
  return given
    .map((warning, index) =>
      index > 0 && warning?.startsWith(SAVED_PREFIX)
        ? JOIN_PREFIX + warning.slice(SAVED_PREFIX.length)
        : warning,
    )
    .join(" ");
}

/** Adds warnings to a result. Without any, the same result object is returned. */
export function withLandedWarning<Result extends object>(
  result: Result,
  ...warnings: (string | null | undefined)[]
): Result & { warning?: string } {
  const own = "warning" in result && typeof result.warning === "string" ? result.warning : null;
  const warning = joinWarnings(own, ...warnings);
  return warning === undefined ? result : { ...result, warning };
}

/** Each of these texts follows "Saved, but ". */
export function headBehindText(code: string): string {
  return `the board's head record couldn't be updated (${code}), so the board will ask for Repair before its next change. This change doesn't need to be made again.`;
}

export function rereadFailedText(code: string): string {
  return `the log couldn't be read back to confirm where the record landed (${code}).`;
}

export function packetNotUpdatedText(code: string): string {
  return `the task's file couldn't be updated (${code}), so it may still show its earlier state.`;
}
