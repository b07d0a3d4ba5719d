import { isNamedAfter, packetHeading } from "../../common/board/packet/packet.js";
import type { QueueScanResult, ScannedPacket } from "../../common/board/packet/queueScan.js";
import { byCollation } from "../../common/lib/signalText.js";
import { keepList } from "../lib/keepUnchanged.js";
import { parsePacket } from "./packetParser.js";
import type { BoardScan, PacketRecord, UnparseablePacket } from "./packetRecord.js";
import { parseSignalBlocks } from "./signalBlocks.js";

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
  const heldByName = new Map(
    held.map((packet) => [packet.filename, packetsAsFiled.get(packet) ?? packet]),
  );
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
  return { packets: keepList(held, withLeftBlocks(packets)), unparseable };
}

/**
 * After a packet was renamed, its agent may append its return to the earlier name, which makes a
 * second file without a heading. The task is listed once, with the blocks of both files.
 */
function withLeftBlocks(packets: readonly PacketRecord[]): readonly PacketRecord[] {
  const unheaded = new Set(packets.filter(({ rawMarkdown }) => !packetHeading(rawMarkdown)));
  if (unheaded.size === 0) return packets;
  const headed = packets.filter((packet) => !unheaded.has(packet));
  // Such a file's name doesn't tell where its task's id ends, so the tasks are compared with it.
  const isNamed = ({ filename }: PacketRecord, { id }: PacketRecord) => isNamedAfter(filename, id);
  return packets.flatMap((packet) => {
    if (unheaded.has(packet)) return headed.some((task) => isNamed(packet, task)) ? [] : packet;
    const left = [...unheaded].filter((file) => isNamed(file, packet));
    return left.length === 0 ? packet : withBlocksOf(left, packet);
  });
}

/** Each packet that got blocks of other files, as its own file has it. */
const packetsAsFiled = new WeakMap<PacketRecord, PacketRecord>();

/** The packets with such blocks. They are reused for as long as no file of theirs changes. */
const joinedPackets = new WeakMap<PacketRecord, { key: string; joined: PacketRecord }>();

function withBlocksOf(left: readonly PacketRecord[], packet: PacketRecord): PacketRecord {
  const key = left.map(({ filename, fileHash }) => `${filename} ${fileHash}`).join("\n");
  const known = joinedPackets.get(packet);
  if (known?.key === key) return known.joined;
  let signals = packet.signals;
  for (const { rawMarkdown, mtimeMs } of left) {
    const blocks = parseSignalBlocks(rawMarkdown).filter(
      ({ task }) => task?.toUpperCase() === packet.id,
    );
    // Agents rarely write a time, but the console does, for instance when it gives the task again.
    const later = signals.findIndex(({ at }) => Date.parse(at ?? "") > (mtimeMs ?? Infinity));
    signals = signals.toSpliced(later === -1 ? signals.length : later, 0, ...blocks);
  }
  const joined = { ...packet, signals, lastSignal: signals.at(-1) ?? null };
  packetsAsFiled.set(joined, packet);
  joinedPackets.set(packet, { key, joined });
  return joined;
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
