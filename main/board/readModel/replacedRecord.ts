import { readdir, stat } from "node:fs/promises";
import path from "node:path";
import type { BoardEventRecord, EventChainCheck } from "../../../common/board/boardRecord.js";
import { TASK_FILE_RE, taskIdOfFilename } from "../../../common/board/packet/packet.js";
import { parseSignalPayloads } from "../../../common/board/packet/signalPayloads.js";
import { textOrEmpty } from "../../../common/lib/json.js";
import { fileVersion } from "../../platform/fileVersion.js";
import { readForeignText } from "../../platform/foreignText.js";
import { mapWithConcurrency } from "../../platform/mapWithConcurrency.js";
import {
  type AnchoredEventChainWalk,
  eventChainCheckFromWalk,
  eventPathOf,
} from "../../record/headRecords.js";
import { rememberedWithWalk } from "../../record/walkMemory.js";
import { walkWithSecondLook } from "../lanes/secondLook.js";
import { packetNamesByTask } from "../packets/packetPlace.js";
import { dispatchInboxFileReFor } from "../returns/signalRecord.js";

/** The check of a board's record, which also notices a record that was removed whole. */
export async function checkOfBoard(
  boardFolderPath: string,
  walk: AnchoredEventChainWalk,
): Promise<EventChainCheck> {
  const check = eventChainCheckFromWalk(walk);
  return (await lacksStartedTasks(boardFolderPath, walk))
    ? { ...check, lacksStartedTasks: true }
    : check;
}

/**
 * Whether tasks were started on this board that its record doesn't know. Then it was removed and
 * begun anew, or replaced by an earlier one or by that of another board.
 */
export async function lacksStartedTasks(
  boardFolderPath: string,
  walk: AnchoredEventChainWalk,
): Promise<boolean> {
  return (
    (await lacksStarts(boardFolderPath, walk)) &&
    // A start may have landed since the record was read.
    (await lacksStarts(boardFolderPath, await walkWithSecondLook(eventPathOf(boardFolderPath))))
  );
}

async function lacksStarts(
  boardFolderPath: string,
  { anchorValid, length, chained }: AnchoredEventChainWalk,
): Promise<boolean> {
  // Older entries that aren't part of the chain could also be about these tasks.
  if (!anchorValid || length > chained.length) return false;
  const starts = startsOn(chained);
  return (
    (await inboxTellsOfOtherStart(boardFolderPath, starts)) ||
    (await onlyPacketsTellOfStarts(boardFolderPath, starts))
  );
}

interface RecordedStarts {
  /** The name of the first start's instructions. */
  first: string | undefined;
  /** The names of all. */
  recorded: ReadonlySet<string>;
  /** The started tasks, in the form in which a file's name has them. */
  tasks: ReadonlySet<string | undefined>;
}

const startsOn = rememberedWithWalk((records: readonly BoardEventRecord[]): RecordedStarts => {
  const starts = records.filter(({ type }) => type === "dispatch");
  const names = starts.map(({ inboxPath }) => path.basename(textOrEmpty(inboxPath)));
  return {
    first: names[0],
    recorded: new Set(names),
    tasks: new Set(starts.map(({ taskId }) => taskIdOfFilename(`${taskId}-`))),
  };
});

/** Each start leaves its instructions in the inbox, and these stay when the record is replaced. */
async function inboxTellsOfOtherStart(
  boardFolderPath: string,
  { first, recorded }: RecordedStarts,
): Promise<boolean> {
  const inbox = path.join(boardFolderPath, "inbox");
  let packets: ReadonlyMap<string, readonly string[]> | undefined;
  for (const folder of await readdir(inbox).catch(() => [])) {
    const names = await readdir(path.join(inbox, folder)).catch(() => []);
    for (const name of names) {
      if (recorded.has(name)) continue;
      const [, time, taskId, agentId] = dispatchInboxFileReFor(folder).exec(name) ?? [];
      if (!taskId) continue;
      packets ??= await packetNamesByTask(boardFolderPath);
      const files = packets.get(taskId)?.map((each) => path.join(boardFolderPath, "queue", each));
      const told = await anyTellsOf(`${time}-${taskId}-${agentId}`, files);
      // Of a task that was put away since, only the instructions are left. They could be those of a
      // start that was cut off, unless the record began later: their names begin with the time.
      if (told ?? (first === undefined || name < first)) return true;
    }
  }
  return false;
}

/**
 * A start that was cut off before its entry left instructions too, but its packet doesn't name it.
 * Undefined if the task has no packet.
 */
async function anyTellsOf(
  dispatchId: string,
  packets: readonly string[] | undefined,
): Promise<boolean | undefined> {
  for (const file of packets ?? []) if (await tellsOfStart(file, dispatchId)) return true;
  return packets && false;
}

/**
 * The inbox can be removed with the record. Then the packets still tell of their starts, as long as
 * the record knows of none. So do packets that were copied from another board: nothing on this one
 * tells them apart, and a removed record must not look whole.
 */
async function onlyPacketsTellOfStarts(
  boardFolderPath: string,
  { tasks }: RecordedStarts,
): Promise<boolean> {
  const queue = path.join(boardFolderPath, "queue");
  const names = (await readdir(queue).catch(() => [])).filter((name) => TASK_FILE_RE.test(name));
  if (names.some((name) => tasks.has(taskIdOfFilename(name)))) return false;
  const told = await mapWithConcurrency(names, FILES_AT_ONCE, (name) =>
    tellsOfStart(path.join(queue, name)),
  );
  return told.includes(true);
}

const FILES_AT_ONCE = 32;

/** By start and path. On a board without started tasks, every file has to be read. */
const known = new Map<string, { version: string; isTold: boolean }>();

/** Whether a packet tells of this start or, without an id, of any. */
async function tellsOfStart(file: string, dispatchId = ""): Promise<boolean> {
  try {
    const key = `${dispatchId} ${file}`;
    const version = fileVersion(await stat(file, { bigint: true }));
    const held = known.get(key);
    if (held?.version === version) return held.isTold;
    const text = await readForeignText(file);
    const isTold = dispatchId
      ? text.includes(dispatchId)
      : parseSignalPayloads(text).some(({ payload }) => payload.get("action") === "dispatch");
    known.set(key, { version, isTold });
    return isTold;
  } catch {
    return false;
  }
}
