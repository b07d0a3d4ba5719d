import { realpath, stat } from "node:fs/promises";
import path from "node:path";
import {
  currentStateFromMarkdown,
  packetTaskIdFromMarkdown,
  replaceOrInsertState,
  TASK_FILE_RE,
} from "../../../common/board/packet/packet.js";
import {
  type ArrivalOptions,
  arrivalPacketState,
  type PacketState,
} from "../../../common/board/packet/states.js";
import { singleLine } from "../../../common/board/signalText.js";
import { createKeyedQueue } from "../../../common/lib/keyedQueue.js";
import { FOREIGN_TEXT_MAX_BYTES, foreignTextOf } from "../../platform/foreignText.js";
import { pause } from "../../platform/heldFiles.js";
import { isPathInside } from "../../platform/paths.js";
import { openRegularFile, readOpenFileUpTo } from "../../platform/regularFiles.js";
import { sha256 } from "../../platform/sha256.js";
import { replaceUnlessChanged } from "../../platform/wholeFiles.js";

/** Somebody else keeps changing the packet. */
export const PACKET_CHANGED = "Packet changed on disk. Refresh before writing.";

interface PacketWrite {
  /** The packet's text as it now stands. */
  text: string;
  hash: string;
  /** False: there was nothing to write. */
  written: boolean;
}

const changes = createKeyedQueue();
/** How long others may keep changing a packet before a change of ours gives up. */
const PATIENCE_MS = 3000;
/** Windows doesn't, so nobody can write to a file that was replaced there. */
const REPLACES_OPEN_FILES = process.platform !== "win32";

/**
 * The one way to change a packet. `change` gets the text as it is on the disk and answers with the
 * new one, with undefined when there is nothing to write, or throws to refuse. It may be asked
 * several times: whatever somebody else saves meanwhile is kept, and the change is made on top.
 *
 * This is the innermost of all locks: `change` takes no other, and changes no packet itself.
 */
export async function changePacketFile(
  packetPath: string,
  change: (text: string) => string | undefined,
): Promise<PacketWrite> {
  // A linked packet is replaced at its target.
  const target = await realpath(packetPath);
  return changes.run(target, async () => {
    const options = { mode: (await stat(target)).mode & 0o7777 };
    let deadline = performance.now() + PATIENCE_MS;
    let landed: PacketWrite | undefined;
    let next = change;
    while (performance.now() < deadline) {
      const replaced = await openRegularFile(target);
      try {
        const bytes = await readOpenFileUpTo(replaced, target, FOREIGN_TEXT_MAX_BYTES);
        if (!REPLACES_OPEN_FILES) await replaced.close();
        const before = foreignTextOf(bytes);
        // Nothing is in a packet only while somebody is saving it.
        const after = before && next(before);
        if (before && (after === undefined || after === before)) {
          return landed ?? { text: before, hash: sha256(before), written: false };
        }
        if (!after || !(await replaceUnlessChanged(target, bytes, after, options))) {
          await pause(10 + Math.random() * 20);
          continue;
        }
        landed = { text: after, hash: sha256(after), written: true };
        // Whoever had opened the old file by then has written to it, and not to the new one.
        const late = REPLACES_OPEN_FILES
          ? await readOpenFileUpTo(replaced, target, FOREIGN_TEXT_MAX_BYTES)
          : bytes;
        if (late.equals(bytes)) return landed;
        next = (text) => withLateText(text, before, foreignTextOf(late), change);
        deadline = performance.now() + PATIENCE_MS;
      } catch (error) {
        if (!landed) throw error;
      } finally {
        await replaced.close();
      }
    }
    if (landed) return landed;
    throw new Error(PACKET_CHANGED);
  });
}

/** Once the change stands, only text of others is left to be brought over. */
function withLateText(
  text: string,
  before: string,
  late: string,
  change: (text: string) => string | undefined,
): string {
  if (late.startsWith(before)) return text + late.slice(before.length);
  try {
    return change(late) ?? late;
  } catch {
    return late;
  }
}

/** The packet with a block at its end, as every act appends one. */
export function appendToPacket(text: string, block: string): string {
  return `${text.trimEnd()}\n\n${block}\n`;
}

/**
 * Writes the State that an agent's return gives its packet, and answers with it; undefined when the
 * return moves nothing. Never rejects: the return's record stands, whatever becomes of the packet.
 */
export async function advancePacketStateForArrival(
  packetPath: string,
  claimedState: string | null | undefined,
  taskId: string,
  options: ArrivalOptions = {},
): Promise<PacketState | undefined> {
  try {
    let written: PacketState | undefined;
    await changePacketFile(packetPath, (text) => {
      written = arrivalStateOf(packetPath, text, claimedState, taskId, options);
      return written && replaceOrInsertState(text, written);
    });
    return written;
  } catch {
    return undefined;
  }
}

/**
 * The rule behind it, for a change that writes the return and its State at once. Undefined also
 * for a file that isn't this task's packet.
 */
export function arrivalStateOf(
  packetPath: string,
  text: string,
  claimedState: string | null | undefined,
  taskId: string,
  options: ArrivalOptions = {},
): PacketState | undefined {
  if (!TASK_FILE_RE.test(path.basename(packetPath))) return undefined;
  if (packetTaskIdFromMarkdown(text) !== singleLine(taskId).toUpperCase()) return undefined;
  return arrivalPacketState(currentStateFromMarkdown(text), claimedState, options);
}

/** Whether a file lies in the board's queue or a folder of it, by the paths' texts alone. */
export function isQueueChildPath(boardFolderPath: string, filePath: string): boolean {
  return isPathInside(path.resolve(filePath), path.resolve(boardFolderPath, "queue"), {
    dottedNames: false,
  });
}

export function assertQueueChild(boardFolderPath: string, filePath: string): void {
  if (!isQueueChildPath(boardFolderPath, filePath)) {
    throw new Error("Packet file must be inside the connected board queue");
  }
}
