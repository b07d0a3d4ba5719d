import path from "node:path";
import { createKeyedQueue } from "../../common/lib/keyedQueue.js";
import { RefusalError, refusalOf } from "../../common/lib/refusals.js";
import {
  appendEventLine,
  type NewBoardEvent,
  requireVerifiableRecord,
} from "../record/appendEvent.js";
import { withEventLogLock } from "../record/appendLock.js";
import { EventLogCrashLeftoversError } from "../record/errors.js";
import { eventPathOf } from "../record/headRecords.js";
import {
  DamagedRegistryError,
  type RegistryKind,
  readRegistry,
  registryPathOf,
  setRegistryAside,
  writeRegistry,
} from "./registryFile.js";

interface RegistryChange<Entry, Result> {
  entries: Entry[];
  /** The record of the change. */
  record: NewBoardEvent;
  result: Result;
}

interface RegistryPaths {
  registryPath: string;
  eventPath: string;
}

interface EditOptions {
  /** A damaged list is kept under another name and replaced by the defaults. */
  replaceDamaged?: boolean;
}

/**
 * Changes one of the board's lists and records the change. `change` throws to refuse. `kept` is the
 * name under which a damaged file was kept.
 */
export function editRegistry<Entry, Result>(
  kind: RegistryKind<Entry>,
  boardFolderPath: string,
  change: (entries: Entry[], kept?: string) => RegistryChange<Entry, Result>,
  { replaceDamaged = false }: EditOptions = {},
): Promise<Result & RegistryPaths> {
  const registryPath = registryPathOf(kind, boardFolderPath);
  const eventPath = eventPathOf(boardFolderPath);
  return withRegistryRecordedEdit(registryPath, eventPath, async () => {
    const read = () => readRegistry(kind, registryPath, boardFolderPath);
    let kept: string | undefined;
    const present = await read().catch(async (error: unknown) => {
      if (!replaceDamaged || !(error instanceof DamagedRegistryError)) throw error;
      kept = await setRegistryAside(registryPath);
      return await read();
    });
    const { entries, record, result } = change(present, kept);
    await writeRegistry(kind, registryPath, entries);
    await appendEventLine(eventPath, record, { assumeLocked: true });
    return { ...result, registryPath, eventPath };
  });
}

const edits = createKeyedQueue();

/**
 * Locks and checks the board's record before the list is read. If the record can't take an entry,
 * nothing has been changed yet.
 */
async function withRegistryRecordedEdit<Result>(
  registryPath: string,
  eventPath: string,
  change: () => Promise<Result>,
): Promise<Result> {
  try {
    return await edits.run(path.resolve(registryPath), () =>
      withEventLogLock(eventPath, async () => {
        await requireVerifiableRecord(eventPath).catch(refuseUnverified);
        return change();
      }),
    );
  } catch (error) {
    throw isLockBusy(error)
      ? new RefusalError(
          "EVENT_LOCK_BUSY",
          "This folder’s record is locked by another writer, so the change was not saved. Nothing was changed. Try again in a moment.",
        )
      : error;
  }
}

function refuseUnverified(error: unknown): never {
  // This error's own message tells how to repair the record.
  if (error instanceof EventLogCrashLeftoversError) throw error;
  throw new Error(
    "This folder’s record can’t be checked, so it can’t take a new entry and the change was not saved. Nothing was changed.",
  );
}

/**
 * Other lock errors explain more in their own message: the disk refused the lock, or a process that
 * has ended still holds it.
 */
function isLockBusy(error: unknown): boolean {
  const refusal = refusalOf(error);
  return refusal?.code === "EVENT_LOCK_BUSY" && refusal.detail === undefined;
}
