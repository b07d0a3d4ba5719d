import type { DispatchResult } from "../../../common/board/dispatch.js";
import { SAVED_PREFIX } from "../../../common/board/recognisedTexts.js";
import { readForeignText } from "../../platform/foreignText.js";
import { errorCodeOf } from "../../platform/heldFiles.js";
import { sha256 } from "../../platform/sha256.js";
import { packetNotUpdatedText } from "../../record/durableWrites.js";
import { changePacketFile } from "./packetFile.js";

export type PacketChange = Pick<DispatchResult, "hash" | "unfinished" | "warning">;

interface RecordedAct {
  boardFolderPath: string;
  packetPath: string;
  /** The packet's text before the action. */
  textBefore: string;
  /** What is on the record, and what the operator should do about the file. Whole sentences. */
  stands: string;
}

/**
 * Updates a packet after its action was recorded. A failure here doesn't fail the action, because
 * it would then be done twice. Text that others wrote to the packet meanwhile is kept.
 */
export async function changeRecordedPacket(
  { boardFolderPath, packetPath, textBefore, stands }: RecordedAct,
  change: (text: string) => string | undefined,
): Promise<PacketChange> {
  try {
    const { hash } = await changePacketFile(boardFolderPath, packetPath, change);
    return { hash };
  } catch (error) {
    const code = errorCodeOf(error) || "EBUSY";
    const warning = `${SAVED_PREFIX}${packetNotUpdatedText(code)} ${stands}`;
    console.warn(`[board] ${warning} (${packetPath})`);
    const text = await readForeignText(packetPath).catch(() => textBefore);
    return {
      hash: sha256(text),
      unfinished: [{ step: "packet", path: packetPath, code }],
      warning,
    };
  }
}
