import type { StateRead } from "../../common/board/packet/states.js";

/** A task packet as the page reads it. Acts are judged by the main process on its own reading. */
export interface PacketRecord {
  /** Upper case: from the title heading, else from the file name. */
  id: string;
  title: string;
  state: StateRead;
  /** The `State:` line's value as written. */
  rawState: string | null;
  /**
   * The line says accepted, and the board's record shows no accept: `state` is then that of a return
   * which nobody has looked at. It isn't refuted while the record is older than the packet.
   */
  unprovenAccept?: { packetSays: string; isRefuted: boolean };
  owner: string | null;
  reviewer: string | null;
  governor: string | null;
  created: string | null;
  featureBranch: string | null;
  dependsOn: readonly string[];
  supersedes: readonly string[];
  /** In file order, so the oldest comes first. */
  signals: readonly SignalRecord[];
  lastSignal: SignalRecord | null;
  evidenceRefs: readonly string[];
  bodyMarkdown: string;
  rawMarkdown: string;
  filePath: string;
  filename: string;
  /** SHA-256 of the file's text. */
  fileHash: string | null;
  mtimeMs: number | null;
  size: number | null;
}

/** One `TAVRIN_SIGNAL` block. Null: the key doesn't occur; empty: nothing follows its equals sign. */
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
  /** Every other key, in lower case. */
  extras: Readonly<Record<string, string>>;
}

/** A file of the queue that holds no task. */
export interface UnparseablePacket {
  filename: string;
  filePath: string;
  reason: string;
}

export interface BoardScan {
  packets: readonly PacketRecord[];
  unparseable: readonly UnparseablePacket[];
}
