import { createKeyedQueue } from "../../../common/lib/keyedQueue.js";
import {
  canonicalLockPath,
  type EventLockLease,
  type EventLogLockOptions,
  withEventLogLock,
} from "../../record/appendLock.js";
import { joinWarnings, withLandedWarning } from "../../record/durableWrites.js";
import { eventPathOf } from "../../record/headRecords.js";
import { canonicalTaskId } from "./fields.js";

const laneVerbs = createKeyedQueue();

/**
 * Runs a lane action while no other action on the task and no other writer of the board runs.
 * Appends inside it must pass `assumeLocked`, and it can't be nested. Default purpose: `lane-verb`.
 */
function withLaneVerbLock<Result>(
  boardFolderPath: string,
  taskId: string,
  action: (lease: EventLockLease) => Promise<Result>,
  options: EventLogLockOptions = {},
): Promise<Result> {
  const key = `${canonicalLockPath(boardFolderPath)}::${canonicalTaskId(taskId)}`;
  return laneVerbs.run(key, () =>
    withEventLogLock(eventPathOf(boardFolderPath), action, {
      purpose: "lane-verb",
      ...options,
    }),
  );
}

/** The same, with any warning about releasing the lock added to the result. */
export async function withLaneVerbWrite<Result extends object>(
  boardFolderPath: string,
  taskId: string,
  action: (lease: EventLockLease) => Promise<Result>,
  options: Omit<EventLogLockOptions, "onReleaseBlocked"> = {},
): Promise<Result & { warning?: string }> {
  let releaseWarning: string | undefined;
  const onReleaseBlocked = (warning: string) => {
    releaseWarning = joinWarnings(releaseWarning, warning);
  };
  const result = await withLaneVerbLock(boardFolderPath, taskId, action, {
    ...options,
    onReleaseBlocked,
  });
  return withLandedWarning(result, releaseWarning);
}
