import { errorMessageOf } from "../../../common/lib/errorMessage.js";
import {
  type AppendedEvent,
  appendEventLine,
  type NewBoardEvent,
} from "../../record/appendEvent.js";
import { withEventLogLock } from "../../record/appendLock.js";
import { withLandedWarning } from "../../record/durableWrites.js";
import { eventPathOf } from "../../record/headRecords.js";

/** These writers serve the page's loop over new returns, which no recording problem may break. */
export async function answered<Answer>(
  write: () => Promise<Answer>,
): Promise<Answer | { ok: false; reason: string }> {
  try {
    return await write();
  } catch (error) {
    return { ok: false, reason: errorMessageOf(error) };
  }
}

/** Appends under the lock that is held. */
export type Append = (record: NewBoardEvent) => Promise<AppendedEvent>;

/** From the reading that a record builds on to the reading that confirms it, nobody else writes. */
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
