/*
 * Lists the queue folder, looks at the status of each matching file, picks the newest ones that
 * fit the limits, and reads those. Trouble with a single file becomes an entry in the errors, so
 * the other packets still arrive. Hashes are remembered per queue between scans, so that a file
 * whose status is unchanged needn't be read again when the caller already holds its text.
 */
import type { BigIntStats } from "node:fs";
import { lstat, readdir, stat } from "node:fs/promises";
import path from "node:path";
import {
  QUEUE_TRUNCATED,
  type QueueScanResult,
  type ScannedPacket,
} from "../../common/board/packet/queueScan.js";
import { errorMessageOf } from "../../common/lib/errorMessage.js";
import { byCollation } from "../../common/lib/signalText.js";
import { fileVersion, isSettled } from "../platform/fileVersion.js";
import { readForeignText } from "../platform/foreignText.js";
import { mapWithConcurrency } from "../platform/mapWithConcurrency.js";
import { sha256 } from "../platform/sha256.js";
import { placeOnBoard } from "../record/boardPathSafety.js";

const MAX_FILE_BYTES = 1_000_000;
const MAX_PACKETS = 2000;
const MEBIBYTE = 1024 * 1024;
/**
 * 67,108,864 bytes, so 67 packets of the largest default size fit and a 68th doesn't.
 */
const MAX_TOTAL_BYTES = 64 * MEBIBYTE;
/**
 * Applies separately to looking up the files and to reading them.
 */
const FILES_AT_ONCE = 32;

interface QueueScanOptions {
  /** Matches the names of packets. */
  taskFileRe: RegExp;
  /** SHA-256 by file name. A packet with an unchanged hash is returned without its text. */
  known?: ReadonlyMap<string, unknown>;
  maxPackets?: number;
  maxTotalBytes?: number;
  maxFileBytes?: number;
  /**
   * Called a second time at the end of a scan that met errors.
   */
  listEntries?: (folder: string) => Promise<string[]>;
}

/**
 * Reads the board's task packets, sorted by name. Beyond the limits, the ones that weren't changed
 * for the longest time are left out. Fails only when the queue can't be listed.
 */
export async function scanQueueFolder(
  folderPath: string,
  options: QueueScanOptions,
): Promise<QueueScanResult> {
  const {
    taskFileRe,
    known,
    maxPackets = MAX_PACKETS,
    maxTotalBytes = MAX_TOTAL_BYTES,
    maxFileBytes = MAX_FILE_BYTES,
    listEntries = (folder) => readdir(folder),
  } = options;
  const queuePath = path.join(folderPath, "queue");
  const list = () =>
    listEntries(placeOnBoard(folderPath, queuePath)).catch((error: unknown) => {
      throw new Error(`scanFolder: cannot read queue directory: ${errorMessageOf(error)}`);
    });
  const entries = await list();
  // The expression must not have the g or y flag, because test would then keep its position from
  // one name to the next and miss matches.
  const names = entries.filter((name) => taskFileRe.test(name)).sort(byCollation);
  // Reports names that would match if their line breaks were spaces: "TASK-0005-two\nlines.md" is
  // tested as "TASK-0005-two lines.md". Other names that don't match are ignored silently.
  const errors: ScanError[] = entries
    .filter((name) => !taskFileRe.test(name) && taskFileRe.test(name.replace(LINE_BREAKS, " ")))
    .map((filename) => ({ filename, message: NAME_OF_TWO_LINES }));

  // Stays in the order of the names, which the order of the returned packets depends on.
  const found = await mapWithConcurrency(names, FILES_AT_ONCE, (filename) =>
    findPacket(folderPath, path.join(queuePath, filename), maxFileBytes),
  );
  // Files with the same time are ordered by name, so the same ones are left out on each scan.
  const newestFirst = found
    .filter((file) => file !== undefined && "status" in file)
    .sort((a, b) => b.mtimeMs - a.mtimeMs || byCollation(a.filename, b.filename));
  const admitted = new Set<FoundPacket>();
  let bytesHeld = 0;
  let cap: string | undefined;
  for (const file of newestFirst) {
    // Checked before a file is admitted: with a limit of 2, the third file sets the cap, while
    // exactly two files set none.
    if (admitted.size >= maxPackets) cap = `queue holds more than ${maxPackets} packets`;
    else if (bytesHeld + file.size > maxTotalBytes) {
      cap = `queue exceeds the ${Math.round(maxTotalBytes / MEBIBYTE)} MB total-read cap`;
    }
    // Stops at the first file that doesn't fit, even if a smaller, older one would. So nothing
    // older than a skipped packet is admitted.
    if (cap) break;
    admitted.add(file);
    bytesHeld += file.size;
  }

  const hashes = hashMemoryOf(queuePath, names);
  // Goes through the files by name again, not by age. Those beyond the limits become undefined
  // here and are counted in one message below.
  const readings = await mapWithConcurrency(found, FILES_AT_ONCE, async (file) => {
    if (!file || "message" in file) return file;
    return admitted.has(file) ? await readPacket(file, hashes, known) : undefined;
  });
  const packets: ScannedPacket[] = [];
  for (const reading of readings) {
    if (!reading) continue;
    if ("message" in reading) errors.push(reading);
    else packets.push(reading);
  }
  // If the folder was moved away meanwhile, its packets aren't gone.
  if (errors.length > 0) await list();
  if (cap) {
    // Leaves out files that were too large or couldn't be looked at, since they have messages of
    // their own.
    const left = newestFirst.length - admitted.size;
    errors.push({
      filename: QUEUE_TRUNCATED,
      message: `${cap} — ${left} older packet file(s) were not read. Archive completed packets out of queue/ to see them.`,
    });
  }
  return { folderPath, queuePath, packets, errors };
}

const LINE_BREAKS = /[\n\r\u2028\u2029]/g;
/** Records, briefs and signal blocks hold the path of a packet on one line. */
const NAME_OF_TWO_LINES = "the file's name has a line break. Rename the file to see its task";

type ScanError = QueueScanResult["errors"][number];

/**
 * The status is kept for readPacket, which removes it from what the scan returns.
 */
interface FoundPacket extends Omit<ScannedPacket, "content" | "sha256"> {
  status: BigIntStats;
}

/** Undefined when the entry isn't a file. */
async function findPacket(
  folderPath: string,
  file: string,
  maxFileBytes: number,
): Promise<FoundPacket | ScanError | undefined> {
  const filename = path.basename(file);
  try {
    // Doesn't follow links, so that a link's target is checked against the board before it is
    // looked at. The bigint form gives times in nanoseconds.
    let status = await lstat(file, { bigint: true });
    if (status.isSymbolicLink()) {
      // From here on, size and time are those of the target, while the returned path stays that of
      // the link.
      status = await stat(placeOnBoard(folderPath, file), { bigint: true });
    }
    if (!status.isFile()) return undefined;
    const size = Number(status.size);
    // A file of exactly the limit is still accepted.
    if (size > maxFileBytes) {
      return { filename, message: `file exceeds ${maxFileBytes} byte cap (${size} bytes)` };
    }
    // Nanoseconds become milliseconds: 1,500,000,000 gives 1500.
    return { path: file, filename, mtimeMs: Number(status.mtimeNs) / 1e6, size, status };
  } catch (error) {
    return { filename, message: errorMessageOf(error) };
  }
}

async function readPacket(
  { status, ...facts }: FoundPacket,
  hashes: HashMemory,
  known: QueueScanOptions["known"],
): Promise<ScannedPacket | ScanError> {
  const { filename } = facts;
  try {
    const version = fileVersion(status);
    const held = hashes.get(filename);
    // Both conditions are needed. The version shows that the remembered hash still holds, and the
    // equal hash shows that the caller has this text; otherwise the file must be read, because the
    // memory holds no texts.
    if (held?.version === version && known?.get(filename) === held.sha256) {
      return { ...facts, sha256: held.sha256 };
    }

    // Judged by the status taken before the read. If the file changes in between, the new hash is
    // stored under the old version, and a later scan that sees another version reads it again.
    const mayRemember = isSettled(status);
    const content = await readForeignText(facts.path);
    const hash = sha256(content);
    if (mayRemember) hashes.set(filename, { version, sha256: hash });
    else hashes.delete(filename);
    // When the hashes are equal, false is spread, which adds nothing, so the content member is
    // absent and not undefined.
    return { ...facts, sha256: hash, ...(known?.get(filename) !== hash && { content }) };
  } catch (error) {
    return { filename, message: errorMessageOf(error) };
  }
}

/** By file name: a file's hash, and the sizes and times that show whether it is still valid. */
type HashMemory = Map<string, { version: string; sha256: string }>;

/**
 * Kept as long as the process runs, with one memory for each queue path.
 */
const hashMemories = new Map<string, HashMemory>();

function hashMemoryOf(queuePath: string, names: readonly string[]): HashMemory {
  const held: HashMemory = hashMemories.get(queuePath) ?? new Map();
  const listed = new Set(names);
  // Forgets files that are no longer listed, so the memory can't outgrow the queue. A Map allows
  // deletion while its keys are being iterated.
  for (const name of held.keys()) if (!listed.has(name)) held.delete(name);
  hashMemories.set(queuePath, held);
  return held;
}
