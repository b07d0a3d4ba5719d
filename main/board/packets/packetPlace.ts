import path from "node:path";
import {
  isNamedAfter,
  packetHeading,
  packetTaskId,
  TASK_FILE_RE,
} from "../../../common/board/packet/packet.js";
import { addTo } from "../../../common/lib/groups.js";
import { readForeignText } from "../../platform/foreignText.js";
import { isMissing } from "../../platform/heldFiles.js";
import { samePath } from "../../platform/paths.js";
import { namesInFolder } from "../../platform/wholeFiles.js";
import { placeOnBoard } from "../../record/boardPathSafety.js";

/**
 * People and agents rename the files of tasks, but the record keeps the name that a packet had at
 * its dispatch. Whoever opens a packet by a recorded path, or compares it, asks here.
 */

export interface RecordedPacket {
  taskId: string;
  packetPath: string;
}

/**
 * The packet's file as it is called now, or a refusal if it isn't on the board. An agent that was
 * told the earlier name may have made a file under it again, to append its return; such a file has
 * no heading.
 */
export async function packetFileOf(
  boardFolderPath: string,
  { taskId, packetPath }: RecordedPacket,
): Promise<string> {
  placeOnBoard(boardFolderPath, packetPath);
  const recorded = await readForeignText(packetPath).catch((error: unknown) => {
    if (isMissing(error)) return undefined;
    throw error;
  });
  // A packet is empty only while somebody is saving it.
  if (recorded === "" || (recorded && packetHeading(recorded))) return packetPath;
  const queue = path.join(boardFolderPath, "queue");
  const fitting: string[] = [];
  for (const name of await namesInFolder(queue)) {
    if (!isNamedAfter(name, taskId)) continue;
    const file = path.join(queue, name);
    const text = await readForeignText(file).catch(() => "");
    if (packetTaskId(text, name) === taskId) fitting.push(file);
  }
  const [found, another] = fitting;
  if (found && !another) {
    placeOnBoard(boardFolderPath, found);
    return found;
  }
  if (recorded !== undefined) return packetPath;
  const named = path.basename(packetPath);
  throw new Error(
    another
      ? `${taskId} was started from ${named}, which is missing, and several other files have its heading. Keep one of them in queue/, then try again. Nothing was changed.`
      : `The file of ${taskId} is missing: ${named}. Put it back into queue/, then try again. Nothing was changed.`,
  );
}

/** Whether a recorded path means this file. */
export async function isPacketFile(
  filePath: string,
  boardFolderPath: string,
  recorded: RecordedPacket,
): Promise<boolean> {
  const present = await packetFileOf(boardFolderPath, recorded);
  return samePath(present, filePath);
}

/** The present files of the packets whose names have changed, by recorded path. */
export async function renamedPackets(
  boardFolderPath: string,
  packets: readonly RecordedPacket[],
): Promise<ReadonlyMap<string, string>> {
  const filesOfTask = await packetNamesByTask(boardFolderPath);
  const renamed = new Map<string, string>();
  const seen = new Set<string>();
  for (const packet of packets) {
    const { taskId, packetPath } = packet;
    if (seen.has(packetPath)) continue;
    seen.add(packetPath);
    const [file, another] = filesOfTask.get(taskId) ?? [];
    // Nearly all packets keep their names, so only the others are read.
    if (!file || (!another && file === path.basename(packetPath))) continue;
    const present = await packetFileOf(boardFolderPath, packet).catch(() => packetPath);
    if (present !== packetPath) renamed.set(packetPath, present);
  }
  return renamed;
}

/** The names in the queue that each task's packet can have, as `isNamedAfter` tells them. */
export async function packetNamesByTask(
  boardFolderPath: string,
): Promise<ReadonlyMap<string, readonly string[]>> {
  const names = new Map<string, string[]>();
  for (const name of await namesInFolder(path.join(boardFolderPath, "queue"))) {
    if (!TASK_FILE_RE.test(name)) continue;
    // The second part belongs to the id or to the title.
    const [long = "", short = ""] = /^(TASK-[a-z0-9]+)(?:-[a-z0-9]+)?(?=-)/i.exec(name) ?? [];
    for (const taskId of new Set([long, short])) addTo(names, taskId.toUpperCase(), name);
  }
  return names;
}
