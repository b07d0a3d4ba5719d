import { readdir, stat } from "node:fs/promises";
import path from "node:path";
import type { BoardEventRecord, EventChainCheck } from "../../../common/board/boardRecord.js";
import { TASK_FILE_RE, taskIdOfFilename } from "../../../common/board/packet/packet.js";
import { parseSignalPayloads } from "../../../common/board/packet/signalPayloads.js";
import { fileVersion } from "../../platform/fileVersion.js";
import { readForeignText } from "../../platform/foreignText.js";
import { mapWithConcurrency } from "../../platform/mapWithConcurrency.js";
import { type AnchoredEventChainWalk, eventChainCheckFromWalk } from "../../record/headRecords.js";
import { rememberedWithWalk } from "../../record/walkMemory.js";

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

/** Whether tasks were started on this board, while its record mentions none of them. */
export async function lacksStartedTasks(
  boardFolderPath: string,
  { valid, anchorValid, length, chained }: AnchoredEventChainWalk,
): Promise<boolean> {
  // Older entries that aren't part of the chain could also be about these tasks.
  if (!valid || !anchorValid || length > chained.length) return false;
  const queue = path.join(boardFolderPath, "queue");
  const names = (await readdir(queue).catch(() => [])).filter((name) => TASK_FILE_RE.test(name));
  const dispatched = dispatchedTasksOf(chained);
  if (names.some((name) => dispatched.has(taskIdOfFilename(name)))) return false;
  const started = await mapWithConcurrency(names, FILES_AT_ONCE, (name) =>
    wasStarted(path.join(queue, name)),
  );
  return started.includes(true);
}

const FILES_AT_ONCE = 32;

/** In the form in which a file's name has them. */
const dispatchedTasksOf = rememberedWithWalk(
  (records: readonly BoardEventRecord[]): ReadonlySet<string | undefined> =>
    new Set(
      records
        .filter(({ type }) => type === "dispatch")
        .map(({ taskId }) => taskIdOfFilename(`${taskId}-`)),
    ),
);

/** By path. On a board without started tasks, every file has to be read. */
const known = new Map<string, { version: string; isStarted: boolean }>();

async function wasStarted(file: string): Promise<boolean> {
  try {
    const version = fileVersion(await stat(file, { bigint: true }));
    const held = known.get(file);
    if (held?.version === version) return held.isStarted;
    const blocks = parseSignalPayloads(await readForeignText(file));
    const isStarted = blocks.some(({ payload }) => payload.get("action") === "dispatch");
    known.set(file, { version, isStarted });
    return isStarted;
  } catch {
    return false;
  }
}
