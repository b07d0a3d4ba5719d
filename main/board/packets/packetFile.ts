import { type FileHandle, stat } from "node:fs/promises";
import path from "node:path";
import { createKeyedQueue } from "../../../common/lib/keyedQueue.js";
import { FOREIGN_TEXT_MAX_BYTES, foreignTextOf } from "../../platform/foreignText.js";
import { pause } from "../../platform/heldFiles.js";
import { isPathInside } from "../../platform/paths.js";
import { openRegularFile, readOpenFileUpTo } from "../../platform/regularFiles.js";
import { sha256 } from "../../platform/sha256.js";
import { replaceUnlessChanged } from "../../platform/wholeFiles.js";
import { placeOnBoard } from "../../record/boardPathSafety.js";

/** Somebody else keeps changing the packet. */
export const PACKET_CHANGED = "Packet changed on disk. Refresh before writing.";

interface PacketWrite {
  /** The packet's current text. */
  text: string;
  hash: string;
  /** False when there was nothing to write. */
  written: boolean;
}

const changes = createKeyedQueue();
/** How long to retry while others keep changing the packet. */
const PATIENCE_MS = 3000;
/** How long an editor may take to write a file that it has emptied. */
const SAVING_MS = 500;
/** Windows doesn't allow this, so nobody can still be writing to a replaced file there. */
const REPLACES_OPEN_FILES = process.platform !== "win32";

/**
 * Every change of a packet goes through this function. `change` gets the current text and returns
 * the new one, or undefined when there is nothing to write. It throws to refuse. It may be called
 * several times, because text that others save meanwhile is kept and the change is applied to it
 * again.
 *
 * This lock is always taken last: `change` must not take another one or change another packet.
 */
export async function changePacketFile(
  boardFolderPath: string,
  packetPath: string,
  change: (text: string) => string | undefined,
): Promise<PacketWrite> {
  // If the packet is a link within the board, replace the file that it points to.
  const target = placeOnBoard(boardFolderPath, packetPath);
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
        // A packet is empty only while somebody is saving it.
        const after = before && next(before);
        if (before && (after === undefined || after === before)) {
          return landed ?? { text: before, hash: sha256(before), written: false };
        }
        if (!after || !(await replaceUnlessChanged(target, bytes, after, options))) {
          await pause(10 + Math.random() * 20);
          continue;
        }
        landed = { text: after, hash: sha256(after), written: true };
        // A program that had opened the old file may have written to it after it was replaced.
        const late = REPLACES_OPEN_FILES ? await lateBytesOf(replaced, target, bytes) : bytes;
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

/**
 * What the replaced file holds now. An editor first empties a file and then writes it, so a changed
 * one is read until it stays the same. One that stays empty says nothing about the packet.
 */
async function lateBytesOf(replaced: FileHandle, target: string, bytes: Buffer): Promise<Buffer> {
  const read = () => readOpenFileUpTo(replaced, target, FOREIGN_TEXT_MAX_BYTES);
  const deadline = performance.now() + SAVING_MS;
  let late = await read();
  while (!late.equals(bytes) && performance.now() < deadline) {
    await pause(20);
    const now = await read();
    if (now.length > 0 && now.equals(late)) return now;
    late = now;
  }
  return late.length === 0 ? bytes : late;
}

/** Our own change is already written, so only text of others is added. */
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

/** The packet with a signal block at its end, which is how every action adds one. */
export function appendToPacket(text: string, block: string): string {
  return `${text.trimEnd()}\n\n${block}\n`;
}

/**
 * Whether a path lies in the board's queue, at any depth. Compares the paths only and reads no
 * file.
 */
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
