import type { QueueScanResult } from "../../common/packet/queueScan.js";

export interface QueueScanOptions {
  /** Which names are packets. */
  taskFileRe: RegExp;
  maxPackets?: number;
  maxTotalBytes?: number;
  maxFileBytes?: number;
  listEntries?: (folder: string) => Promise<string[]>;
}

/** Reads the board's task packets. It fails only when the queue can't be listed. */
export async function scanQueueFolder(
  _folderPath: string,
  _options: QueueScanOptions,
): Promise<QueueScanResult> {
  throw new Error("Not built yet.");
}
