import { readdir, stat } from "node:fs/promises";
import path from "node:path";
import type { QueueScanResult } from "../../common/packet/queueScan.js";
import { byCollation } from "../../common/signalText.js";
import { errorMessageOf } from "../platform/heldFiles.js";
import { readRegularFile } from "../platform/regularFiles.js";
import { sha256 } from "../platform/sha256.js";

const MAX_FILE_BYTES = 1_000_000;
const MAX_PACKETS = 2000;
const MEBIBYTE = 1024 * 1024;
const MAX_TOTAL_BYTES = 64 * MEBIBYTE;

export interface QueueScanOptions {
  /** Which names are packets. */
  taskFileRe: RegExp;
  maxPackets?: number;
  maxTotalBytes?: number;
  maxFileBytes?: number;
  listEntries?: (folder: string) => Promise<string[]>;
}

/**
 * Reads the board's task packets, in the order of their names, so that a full queue always shows
 * the same ones. It fails only when the queue can't be listed.
 */
export async function scanQueueFolder(
  folderPath: string,
  options: QueueScanOptions,
): Promise<QueueScanResult> {
  const {
    taskFileRe,
    maxPackets = MAX_PACKETS,
    maxTotalBytes = MAX_TOTAL_BYTES,
    maxFileBytes = MAX_FILE_BYTES,
    listEntries = (folder) => readdir(folder),
  } = options;
  const queuePath = path.join(folderPath, "queue");
  const entries = await listEntries(queuePath).catch((error: unknown) => {
    throw new Error(`scanFolder: cannot read queue directory: ${errorMessageOf(error)}`);
  });
  const names = entries.filter((name) => taskFileRe.test(name)).sort(byCollation);

  const result: QueueScanResult = { folderPath, queuePath, packets: [], errors: [] };
  const { packets, errors } = result;
  let bytesHeld = 0;
  for (const [index, filename] of names.entries()) {
    const file = path.join(queuePath, filename);
    try {
      const status = await stat(file);
      const { size, mtimeMs } = status;
      if (!status.isFile()) continue;
      if (size > maxFileBytes) {
        const message = `file exceeds ${maxFileBytes} byte cap (${size} bytes)`;
        errors.push({ filename, message });
        continue;
      }
      const cap =
        packets.length >= maxPackets
          ? `queue holds more than ${maxPackets} packets`
          : bytesHeld + size > maxTotalBytes
            ? `queue exceeds the ${Math.round(maxTotalBytes / MEBIBYTE)} MB total-read cap`
            : undefined;
      if (cap) {
        const last = packets.at(-1)?.filename ?? "the start";
        errors.push({
          filename: "(queue truncated)",
          message: `${cap} — ${names.length - index} packet file(s) after ${last} were not read. Archive completed packets out of queue/ to see them.`,
        });
        break;
      }
      const content = await readRegularFile(file, "utf8");
      bytesHeld += size;
      packets.push({ path: file, filename, content, sha256: sha256(content), mtimeMs, size });
    } catch (error) {
      errors.push({ filename, message: errorMessageOf(error) });
    }
  }
  return result;
}
