/*
 * Puts a dispatch on the board so that the brief's files and the record agree even when a write
 * fails. The places are prepared first, then the instruction file, the handoff file and the record
 * line are written in that order, with the line last because it is what makes the start count. A
 * failure before the line is taken back with what UnlandedStart holds. A failed append is first
 * looked up in the record, since only a missing line allows that.
 */
import path from "node:path";
import { SAVED_PREFIX } from "../../../common/board/recognisedTexts.js";
import { errorMessageOf } from "../../../common/lib/errorMessage.js";
import { isMissing } from "../../platform/heldFiles.js";
import { createWholeFile, writeFileAtomic } from "../../platform/wholeFiles.js";
import { appendEventLine } from "../../record/appendEvent.js";
import {
  makeBoardFolder,
  placeOnBoard,
  requireStartedBoard,
} from "../../record/boardPathSafety.js";
import type { BoardEffects } from "../../record/effects.js";
import { eventPathOf } from "../../record/headRecords.js";
import type { DispatchRecord } from "../lanes/dispatchRecord.js";
import {
  dispatchStateUnknownText,
  fallbackUnreadableText,
  findDispatchOnRecord,
  takeBackUnlanded,
  type UnlandedStart,
} from "./takeBack.js";

const DISPATCH_UNCONFIRMED_WARNING = `${SAVED_PREFIX}the record couldn't be checked after this start was written, so the board may ask for Repair before its next change. The start stands and its task instructions were kept: don't start this task again.`;

/**
 * Writes the brief to its two files and then the record, under the append lock. If the record can't
 * be written, the files are removed again. Returns a warning when something failed after that.
 */
export async function recordStart(
  boardFolderPath: string,
  record: DispatchRecord,
  brief: string,
  effects: BoardEffects,
): Promise<string | undefined> {
  // Both paths come from the record itself, so it can't name other files than those written here.
  const { inboxPath: instructionPath, handoffPath } = record;
  const eventPath = eventPathOf(boardFolderPath);
  await requireStartedBoard(boardFolderPath, effects);
  // All three places are prepared before the first write, so a failure here leaves no brief to
  // take back.
  for (const file of [instructionPath, handoffPath, eventPath]) {
    await makeBoardFolder(boardFolderPath, path.dirname(file), effects);
    placeOnBoard(boardFolderPath, file);
  }
  // The write below replaces this text, so it is kept for taking the start back. A missing file is
  // normal and gives undefined, but any other read error ends the start while the old handoff is
  // still untouched.
  const earlierHandoff = await effects.files.readFile(handoffPath).catch((error: unknown) => {
    if (isMissing(error)) return undefined;
    throw new Error(fallbackUnreadableText({ boardFolderPath, handoffPath }, error));
  });
  if (!(await createWholeFile(instructionPath, brief, { effects }))) {
    throw new Error(
      `Nothing was started: there is already a file at ${instructionPath}. Nothing was recorded. Try again.`,
    );
  }

  const start: UnlandedStart = { boardFolderPath, instructionPath, handoffPath, earlierHandoff };
  try {
    await writeFileAtomic(handoffPath, brief, { effects });
  } catch (error) {
    // The instruction file exists by now, so the error can't simply be passed on.
    return await takeBackUnlanded(start, error, effects);
  }
  try {
    return (await appendEventLine(eventPath, record, { assumeLocked: true, effects })).warning;
  } catch (error) {
    return await settleFailedAppend(start, record.id, error, effects);
  }
}

/** A failed append may still have written its line, and a task must not be dispatched twice. */
async function settleFailedAppend(
  start: UnlandedStart,
  dispatchId: string,
  error: unknown,
  effects: BoardEffects,
): Promise<string> {
  const found = await findDispatchOnRecord(eventPathOf(start.boardFolderPath), dispatchId, effects);
  // Only a line that is certainly absent allows the files to be removed. Otherwise a recorded
  // dispatch could point to instructions that are gone.
  if (found === "absent") return await takeBackUnlanded(start, error, effects);
  const message = errorMessageOf(error);
  console.warn(
    `[board] the append of dispatch ${dispatchId} threw (${message}); reading the record back found it ${found === "landed" ? found : "unknown"}`,
  );
  if (found === "landed") return DISPATCH_UNCONFIRMED_WARNING;
  // It is unknown whether the line was written, so the files stay and the caller gets an error
  // instead of a warning.
  throw new Error(dispatchStateUnknownText(found.unknown));
}
