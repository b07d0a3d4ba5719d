import path from "node:path";
import {
  currentStateFromMarkdown,
  packetTaskId,
  replaceOrInsertState,
  TASK_FILE_RE,
} from "../../../common/board/packet/packet.js";
import {
  type ArrivalOptions,
  arrivalPacketState,
  type PacketState,
} from "../../../common/board/packet/states.js";
import { singleLine } from "../../../common/lib/signalText.js";
import { changePacketFile, isQueueChildPath } from "./packetFile.js";
import { packetFileOf, type RecordedPacket } from "./packetPlace.js";

/**
 * Sets the State that an agent's return gives its packet. Returns that State, or undefined when it
 * stays the same. Never rejects, because the return is already on the record.
 */
export async function advancePacketStateForArrival(
  boardFolderPath: string,
  packet: RecordedPacket,
  claimedState: string | null | undefined,
  options: ArrivalOptions = {},
): Promise<PacketState | undefined> {
  if (!isQueueChildPath(boardFolderPath, packet.packetPath)) return undefined;
  try {
    const { taskId } = packet;
    const packetPath = await packetFileOf(boardFolderPath, packet);
    let written: PacketState | undefined;
    await changePacketFile(boardFolderPath, packetPath, (text) => {
      written = arrivalStateOf(packetPath, text, claimedState, taskId, options);
      return written && replaceOrInsertState(text, written);
    });
    return written;
  } catch {
    return undefined;
  }
}

/**
 * The State that `advancePacketStateForArrival` would set, for a change that writes it together
 * with the return. Undefined for a file that isn't this task's packet.
 */
export function arrivalStateOf(
  packetPath: string,
  text: string,
  claimedState: string | null | undefined,
  taskId: string,
  options: ArrivalOptions = {},
): PacketState | undefined {
  const filename = path.basename(packetPath);
  if (!TASK_FILE_RE.test(filename)) return undefined;
  if (packetTaskId(text, filename) !== singleLine(taskId).toUpperCase()) return undefined;
  return arrivalPacketState(currentStateFromMarkdown(text), claimedState, options);
}
