import type { RecordKind } from "../components/ui/Chip.js";
import { sha256Hex } from "../lib/sha256.js";

/** One entry of a list that shows what happened in the order of time. */
export interface ChainRecordRow {
  id: string;
  type: RecordKind;
  /** Only on a row that stands for a task's file. */
  source?: "task-file";
  /** The project's title. */
  missionTag: string;
  /** The local time of day, "09:05". */
  time: string;
  /** One line. */
  text: string;
  hash: string;
  /** The hash of the row before it; absent on the first one, and on rows that aren't linked. */
  prevHash?: string;
  nextHash?: string;
  at: string;
  /** Whether a recorded check vouches for this row. */
  verified: boolean;
  bundle?: RecordBundle;
  body?: string;
  agent?: string;
  /** From 0 to 1. */
  tolvenaScore?: number;
  quotes?: readonly RecordQuote[];
}

/** What an agent was given along with a message. */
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

/** An id comes from the log, where anybody can write one twice. */
export function rowKey({ id, hash }: ChainRecordRow): string {
  return `${id} ${hash}`;
}

/** A row that still has to be linked, and the text that its hash covers. */
export interface UnlinkedRow {
  row: Omit<ChainRecordRow, "hash" | "prevHash" | "nextHash">;
  hashText: string;
}

/**
 * Hashes each row over the hash of the one before it and its own text, so that no row can change,
 * move or go missing unseen. Takes the oldest first and gives the newest first.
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
