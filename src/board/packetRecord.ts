import type { ObservedReturn } from "../../common/board/opsSnapshot.js";
import type { StateRead } from "../../common/board/packet/states.js";

/**
 * A task packet as the page parses it. The main process parses packets itself before it allows an
 * action.
 */
export interface PacketRecord {
  /** In upper case. Taken from the heading, or else from the file name. */
  id: string;
  title: string;
  state: StateRead;
  /** The value of the `State:` line as written. */
  rawState: string | null;
  /** The board's record says another State than the packet, and `state` is that one. */
  isCorrected?: true;
  /**
   * The packet says accepted, but the board's record has no such accept. `state` is then that of a
   * return that waits for review. `isRefuted` is false while the record is older than the packet,
   * because it may still follow, and where the operator's accept was true for a while.
   */
  unprovenAccept?: { packetSays: string; isRefuted: boolean };
  owner: string | null;
  reviewer: string | null;
  governor: string | null;
  created: string | null;
  featureBranch: string | null;
  dependsOn: readonly string[];
  supersedes: readonly string[];
  /** In the order of the file, so the oldest comes first. */
  signals: readonly SignalRecord[];
  lastSignal: SignalRecord | null;
  evidenceRefs: readonly string[];
  bodyMarkdown: string;
  rawMarkdown: string;
  filePath: string;
  filename: string;
  /** The SHA-256 of the file's text. */
  fileHash: string | null;
  mtimeMs: number | null;
  size: number | null;
}

/**
 * One `TAVRIN_SIGNAL` block. A value is null if its key is missing, and empty if nothing follows
 * the equals sign.
 */
export interface SignalRecord {
  task: string | null;
  state: string | null;
  owner: string | null;
  reviewer: string | null;
  action: string | null;
  verdict: string | null;
  report: string | null;
  next: string | null;
  at: string | null;
  /** All other keys, in lower case. */
  extras: Readonly<Record<string, string>>;
  /** What the console itself noted of a return, unlike everything above. */
  observed?: ObservedReturn;
}

/** A file in the queue that isn't a task. */
export interface UnparseablePacket {
  filename: string;
  filePath: string;
  reason: string;
}

export interface BoardScan {
  packets: readonly PacketRecord[];
  unparseable: readonly UnparseablePacket[];
}
