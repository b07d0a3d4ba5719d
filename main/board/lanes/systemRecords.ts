import { errorMessageOf } from "../../../common/lib/errorMessage.js";
import {
  type AppendedEvent,
  appendEventLine,
  type NewBoardEvent,
} from "../../record/appendEvent.js";
import { withEventLogLock } from "../../record/appendLock.js";
import { withLandedWarning } from "../../record/durableWrites.js";
import { eventPathOf } from "../../record/headRecords.js";

/**
 * Returns an error as an answer. The page calls these functions in a loop over new returns, which
 * no failed write may stop.
 */
export async function answered<Answer>(
  write: () => Promise<Answer>,
): Promise<Answer | { ok: false; reason: string }> {
  try {
    return await write();
  } catch (error) {
    return { ok: false, reason: errorMessageOf(error) };
  }
}

/** Appends a record under the lock that is already held. */
export type Append = (record: NewBoardEvent) => Promise<AppendedEvent>;

/**
 * Holds the append lock from reading the record that a new one depends on until the new one was
 * confirmed.
 */
export async function underAppendLock<Answer extends object>(
  boardFolderPath: string,
  write: (eventPath: string, append: Append) => Promise<Answer>,
): Promise<Answer> {
  const eventPath = eventPathOf(boardFolderPath);
  let wrote = false;
  let releaseWarning: string | undefined;
  const append: Append = async (record) => {
    const appended = await appendEventLine(eventPath, record, { assumeLocked: true });
    wrote = true;
    return appended;
  };
  const answer = await withEventLogLock(eventPath, () => write(eventPath, append), {
    wrote: () => wrote,
    onReleaseBlocked: (warning) => {
      releaseWarning = warning;
    },
  });
  return withLandedWarning(answer, releaseWarning);
}
