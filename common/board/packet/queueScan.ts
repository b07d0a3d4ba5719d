/** A task packet as read from the queue. */
export interface ScannedPacket {
  path: string;
  filename: string;
  /** Absent when the request already named this hash as known. */
  content?: string;
  /** SHA-256 of the text. A later write names it as the version that it expects. */
  sha256: string;
  mtimeMs: number;
  /** In bytes. */
  size: number;
}

/** What the page asks for. */
export interface QueueScanRequest {
  /** The operator chose this folder, so a board may be created in it. */
  connect?: boolean;
  /** SHA-256 by file name of the packets that the page already has. */
  known?: Readonly<Record<string, string>>;
}

/** The packets of a board, sorted by file name. */
export interface QueueScanResult {
  folderPath: string;
  queuePath: string;
  packets: ScannedPacket[];
  /** One entry for each file that couldn't be read, and one if a limit left packets out. */
  errors: { filename: string; message: string }[];
}

/** Stands in place of a file name when a limit left out the oldest part of the queue. */
export const QUEUE_TRUNCATED = "(queue truncated)";
