import { readdir } from "node:fs/promises";
import path from "node:path";
import type { BoardEventRecord, EventChainCheck } from "../../../common/board/boardRecord.js";
import { isNamedAfter } from "../../../common/board/packet/packet.js";
import { textOrEmpty } from "../../../common/lib/json.js";
import { readForeignText } from "../../platform/foreignText.js";
import { namesIn } from "../../platform/wholeFiles.js";
import { type AnchoredEventChainWalk, eventChainCheckFromWalk } from "../../record/headRecords.js";
import { rememberedWithWalk } from "../../record/walkMemory.js";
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
 * Whether tasks were started on this board before its record begins. Each start leaves its
 * instructions in the inbox, and these stay when the record is removed and begun anew.
 */
export async function lacksStartedTasks(
  boardFolderPath: string,
  { valid, anchorValid, length, chained }: AnchoredEventChainWalk,
): Promise<boolean> {
  // Older entries that aren't part of the chain could also be about these tasks.
  if (!valid || !anchorValid || length > chained.length) return false;
  const { first, recorded } = startsOn(chained);
  const inbox = path.join(boardFolderPath, "inbox");
  for (const folder of await readdir(inbox).catch(() => [])) {
    const names = await readdir(path.join(inbox, folder)).catch(() => []);
    // The names begin with the time of the start.
    const earlier = names.filter(
      (name) => !recorded.has(name) && (first === undefined || name < first),
    );
    for (const name of earlier) {
      const [, time, taskId, agentId] = dispatchInboxFileReFor(folder).exec(name) ?? [];
      if (taskId && (await wasStarted(boardFolderPath, taskId, `${time}-${taskId}-${agentId}`))) {
        return true;
      }
    }
  }
  return false;
}

interface RecordedStarts {
  /** The name of the first start's instructions. */
  first: string | undefined;
  /** The names of all. */
  recorded: ReadonlySet<string>;
}

const startsOn = rememberedWithWalk((records: readonly BoardEventRecord[]): RecordedStarts => {
  const names = records
    .filter(({ type }) => type === "dispatch")
    .map(({ inboxPath }) => path.basename(textOrEmpty(inboxPath)));
  return { first: names[0], recorded: new Set(names) };
});

/**
 * A start that was cut off before its entry left instructions too, but its packet doesn't name it.
 * Of a task that was put away since, only the instructions are left.
 */
async function wasStarted(
  boardFolderPath: string,
  taskId: string,
  dispatchId: string,
): Promise<boolean> {
  const queue = path.join(boardFolderPath, "queue");
  const packets = (await namesIn(queue)).filter((name) => isNamedAfter(name, taskId));
  for (const name of packets) {
    const text = await readForeignText(path.join(queue, name)).catch(() => "");
    if (text.includes(dispatchId)) return true;
  }
  return packets.length === 0;
}
