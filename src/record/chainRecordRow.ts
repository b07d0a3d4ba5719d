import type { RecordKind } from "../components/ui/Chip.js";
import { sha256Hex } from "../lib/sha256.js";

/** One row in the list of what happened. */
export interface ChainRecordRow {
  id: string;
  type: RecordKind;
  /** Present only on rows that stand for a task's file. */
  source?: "task-file";
  /** The title of the project. */
  missionTag: string;
  /** The local time, "09:05". */
  time: string;
  /** Always one line. */
  text: string;
  hash: string;
  /** The hash of the row before it. Absent on the first row and on rows that aren't linked. */
  prevHash?: string;
  nextHash?: string;
  at: string;
  /** Whether a recorded check confirms this row. */
  verified: boolean;
  bundle?: RecordBundle;
  body?: string;
  agent?: string;
  /** From 0 to 1. */
  tolvenaScore?: number;
  quotes?: readonly RecordQuote[];
}

/** The context that an agent received with a message. */
export interface RecordBundle {
  hash: string;
  recordCount: number;
  scope: string;
  isPlaceholder?: true;
}

export interface RecordQuote {
  label: string;
  text: string;
}

/** A row that isn't linked yet, with the text that its hash will cover. */
export interface UnlinkedRow {
  row: Omit<ChainRecordRow, "hash" | "prevHash" | "nextHash">;
  hashText: string;
}

/**
 * Links the rows: each hash covers the row's text and the hash before it, so that no row can be
 * changed, moved or removed unnoticed. The input is oldest first, the result newest first.
 */
export async function linkRows(oldestFirst: readonly UnlinkedRow[]): Promise<ChainRecordRow[]> {
  const linked: ChainRecordRow[] = [];
  for (const { row, hashText } of oldestFirst) {
    const previous = linked.at(-1);
    const hash = await sha256Hex(`${previous?.hash ?? ""}${hashText}`);
    if (previous) previous.nextHash = hash;
    linked.push({ ...row, hash, ...(previous && { prevHash: previous.hash }) });
  }
  return linked.reverse();
}
