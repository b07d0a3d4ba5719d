import { isNamedAfter, packetHeading } from "../../common/board/packet/packet.js";
import type { QueueScanResult, ScannedPacket } from "../../common/board/packet/queueScan.js";
import { byCollation } from "../../common/board/signalText.js";
import { keepList } from "../lib/keepUnchanged.js";
import { parsePacket } from "./packetParser.js";
import type { BoardScan, PacketRecord, UnparseablePacket } from "./packetRecord.js";

/**
 * The SHA-256 of each file that the page already has, by file name, so that it isn't sent again.
 */
export function knownHashes(packets: readonly PacketRecord[]): Record<string, string> {
  return Object.fromEntries(packets.map(({ filename, fileHash }) => [filename, fileHash ?? ""]));
}

/**
 * The tasks of the queue, sorted by number. A file that didn't change keeps its object from `held`,
 * so that nothing is parsed or rendered again for it.
 */
export function parseBoardScan(
  scan: QueueScanResult,
  held: readonly PacketRecord[] = [],
): BoardScan {
  const heldByName = new Map(held.map((packet) => [packet.filename, packet]));
  const packets: PacketRecord[] = [];
  const unparseable: UnparseablePacket[] = [];
  for (const file of scan.packets) {
    const packet = unchangedPacket(file, heldByName.get(file.filename)) ?? parseFile(file);
    if (packet) packets.push(packet);
    else {
      const { filename, path: filePath, content } = file;
      unparseable.push({ filename, filePath, reason: content?.trim() ? NO_TASK : EMPTY_FILE });
    }
  }
  packets.sort((a, b) => byNumber.compare(a.id, b.id) || byCollation(a.filename, b.filename));
  unparseable.sort((a, b) => byCollation(a.filename, b.filename));
  return { packets: keepList(held, withoutLeftNames(packets)), unparseable };
}

/**
 * After a packet was renamed, its agent may append its return to the earlier name, which makes a
 * second file without a heading. The record has that return, and the task is listed once.
 */
function withoutLeftNames(packets: readonly PacketRecord[]): readonly PacketRecord[] {
  const isHeaded = ({ rawMarkdown }: PacketRecord) => packetHeading(rawMarkdown) !== undefined;
  const headed = packets.filter(isHeaded);
  if (headed.length === packets.length) return packets;
  // Such a file's name doesn't tell where its task's id ends, so the tasks are compared with it.
  const isLeft = ({ filename }: PacketRecord) =>
    headed.some(({ id }) => isNamedAfter(filename, id));
  return packets.filter((packet) => isHeaded(packet) || !isLeft(packet));
}

const EMPTY_FILE = "Empty packet file — no bytes to parse (likely an interrupted write)";
const NO_TASK = "Packet missing H1 or recognizable TASK identifier";

const byNumber = new Intl.Collator("en", { numeric: true });

function parseFile({ content, filename, path, sha256, mtimeMs, size }: ScannedPacket) {
  return parsePacket(content ?? "", filename, path, { fileHash: sha256, mtimeMs, size });
}

function unchangedPacket(
  { path: filePath, sha256, mtimeMs, size }: ScannedPacket,
  held: PacketRecord | undefined,
): PacketRecord | undefined {
  if (held?.fileHash !== sha256) return undefined;
  const isSame = held.filePath === filePath && held.mtimeMs === mtimeMs && held.size === size;
  return isSame ? held : { ...held, filePath, mtimeMs, size };
}
