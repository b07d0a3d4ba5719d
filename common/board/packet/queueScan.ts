/** A task packet as it was read from the queue. */
export interface ScannedPacket {
  path: string;
  filename: string;
  /** Absent when the asker named the same hash as known. */
  content?: string;
  /** SHA-256 of the text: what a later write names as the text that it expects. */
  sha256: string;
  mtimeMs: number;
  /** In bytes. */
  size: number;
}

/** What a page may ask with. */
export interface QueueScanRequest {
  /** The operator chose this folder, so a board may be started there. */
  connect?: boolean;
  /** SHA-256 by file name: packets that the page holds already. */
  known?: Readonly<Record<string, string>>;
}

/** The packets of a board, sorted by file name. */
export interface QueueScanResult {
  folderPath: string;
  queuePath: string;
  packets: ScannedPacket[];
  /** One for each file that wasn't read, and one when a limit left packets out. */
  errors: { filename: string; message: string }[];
}

/** Instead of a file's name: a limit left out the rest of the queue. */
export const QUEUE_TRUNCATED = "(queue truncated)";
